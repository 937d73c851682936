#pragma once

#include "HBKey.h"

namespace Velmar {

// Names of nodes in database files. Each is one sub-key, and stands in files: never change one.
inline constexpr HBKey<2> KIndex(0x01);
inline constexpr HBKey<2> KLargeIcon(0x01);
inline constexpr HBKey<2> KStatus(0x02);
inline constexpr HBKey<2> KSmallIcon(0x02);
inline constexpr HBKey<2> KType(0x02);
inline constexpr HBKey<2> KStatistics(0x02);
inline constexpr HBKey<2> KMiniIcon(0x03);
inline constexpr HBKey<2> KCatalog(0x03);
inline constexpr HBKey<2> KDescription(0x03);
inline constexpr HBKey<2> KJoinPreds(0x03);
inline constexpr HBKey<2> KCount(0x04);
inline constexpr HBKey<2> KVersion(0x05);
inline constexpr HBKey<2> KFormula(0x05);
inline constexpr HBKey<2> KMasterList(0x0D);
inline constexpr HBKey<2> KList(0x07);
inline constexpr HBKey<2> KEntry(0x07);
inline constexpr HBKey<2> KLayoutDefs(0x04);
inline constexpr HBKey<2> KAlias(0x04);
inline constexpr HBKey<2> KPolish(0x06);
inline constexpr HBKey<2> KRequests(0x06);
inline constexpr HBKey<2> KThemeDefs(0x06);
inline constexpr HBKey<2> KGlobal(0x08);
inline constexpr HBKey<2> KLookup(0x08);
inline constexpr HBKey<2> KSorted(0x08);
inline constexpr HBKey<2> KSummary(0x09);
inline constexpr HBKey<2> KSortOrder(0x0A);
inline constexpr HBKey<2> KLookupValue(0x0B);
inline constexpr HBKey<2> KSerialValue(0x0C);
inline constexpr HBKey<2> KFormat(0x0D);
inline constexpr HBKey<2> KAutoValue(0x0D);
inline constexpr HBKey<2> KDependencies(0x0E);
inline constexpr HBKey<2> KLangOption(0x0E);
inline constexpr HBKey<2> KJoinResults(0x0F);
inline constexpr HBKey<2> KName(0x10);
inline constexpr HBKey<2> KTables(0x10);
inline constexpr HBKey<2> KGlobalFunctions(0x10);
inline constexpr HBKey<2> KAliases(0x11);
inline constexpr HBKey<2> KScriptDefs(0x11);
inline constexpr HBKey<2> KAccess(0x17);
inline constexpr HBKey<2> KDefaults(0x18);
inline constexpr HBKey<2> KMessage(0x18);
inline constexpr HBKey<2> KFontList(0x19);
inline constexpr HBKey<2> KValidateFormula(0x19);
inline constexpr HBKey<2> KLibrary(0x1F);
inline constexpr HBKey<2> KFileReferences(0x20);
inline constexpr HBKey<2> KLastViewOrdering(0x20);
inline constexpr HBKey<2> KValueLists(0x21);
inline constexpr HBKey<2> KMinValue(0x21);
inline constexpr HBKey<2> KMaxValue(0x22);
inline constexpr HBKey<2> KBaseDirectories(0x26);
inline constexpr HBKey<2> KStorageFormula(0x27);
inline constexpr HBKey<2> KCustomMenuSets(0x40);
inline constexpr HBKey<2> KCustomMenus(0x41);
inline constexpr HBKey<2> KClientUserData(0x5D);
inline constexpr HBKey<2> KODBCFlags(0x72);
inline constexpr HBKey<2> KSchemaName(0x76);
inline constexpr HBKey<2> KShadowTables(0x78);
inline constexpr HBKey<2> KTags(0xDA);
inline constexpr HBKey<2> KFlags(0xF0);
inline constexpr HBKey<2> KMemberFlags(0xF0);
inline constexpr HBKey<2> KPrivateMemberFlags(0xF1);
inline constexpr HBKey<2> KCatalogFlags(0xF2);
inline constexpr HBKey<2> KHibernation(0xF3);
inline constexpr HBKey<2> KRelations(0xFB);
inline constexpr HBKey<2> KDataModCount(0xFB);
inline constexpr HBKey<2> KDeferred(0xFD);
inline constexpr HBKey<2> KModified(0xFE);
inline constexpr HBKey<2> KAll(0xFF);
inline constexpr HBKey<2> KLocalToFile(0x00);  // as a file reference: this file itself

// Lists in the order of names, of their owner's choice, and of types.
inline constexpr HBKey<2> KNameList(0x01);
inline constexpr HBKey<2> KCustomList(0x03);
inline constexpr HBKey<2> KTypeList(0x06);

// Paths of catalogs.
inline constexpr unsigned char kCatalogPaths[][6] = {
    {4, 1, 0x17, 1, 1},    {4, 1, 0x17, 1, 2},    {4, 1, 0x17, 1, 3},   {4, 1, 0x17, 1, 4},
    {4, 1, 0x03, 1, 0x10}, {4, 1, 0x03, 1, 0x11}, {4, 1, 0x03, 1, 0xFB}};
inline HBKey<4> const KUserAccounts(kCatalogPaths[0]);
inline HBKey<4> const KPrivileges(kCatalogPaths[1]);
inline HBKey<4> const KPrivilegeExtensions(kCatalogPaths[2]);
inline HBKey<4> const KAuthFiles(kCatalogPaths[3]);
inline HBKey<4> const KTableCatalog(kCatalogPaths[4]);
inline HBKey<4> const KTableAliasCatalog(kCatalogPaths[5]);
inline HBKey<4> const KRelationCatalog(kCatalogPaths[6]);

// Tables, their occurrences and temporary tables share one space of keys, told apart by the first byte.
inline bool IsBaseTableKey(HBAbstractKey const& key) noexcept {
  return (key[2] >= 0x80 && key[2] <= 0xCF) || key == KUnknown;
}
inline bool IsAliasTableKey(HBAbstractKey const& key) noexcept { return key[2] >= 0xD0 && key[2] <= 0xDF; }
inline bool IsTempTableKey(HBAbstractKey const& key) noexcept { return key[2] >= 0xE0 && key[2] <= 0xEF; }

}  // namespace Velmar
