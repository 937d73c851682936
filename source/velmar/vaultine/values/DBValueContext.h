#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBDataType.h"
#include "DBFieldSpec.h"
#include "support/Fonts.h"
#include "support/Locale.h"
#include "support/Path.h"

namespace Velmar {

class DBCalc;
class DBData;
class DBField;
class DBFileUser;
class DBFilterCalc;
class DBAbstractRidList;
class HBFile;

// Decides which rows someone may see. Made for one pass over a list.
class DBRowFilter {
public:
  virtual ~DBRowFilter() = default;
  // Takes rows away that are surely not admitted, where that can be told without reading them. The others are
  // asked about one by one.
  virtual void Narrow(DBAbstractRidList& /*rows*/) {}
  virtual bool Admits(HBSerialKey<9> const& row) = 0;
  virtual bool IsInterrupted() { return false; }  // the file was closed
};

// What values ask of files, fields and accounts, which stand on them. These install their one instance while
// the library loads; until then a file has the system's locale and no fonts, and everybody sees every row.
class DBValueContext {
public:
  static DBValueContext& Get() noexcept { return *sInstance; }
  static void Install(DBValueContext* context) noexcept { sInstance = context ? context : &sNone; }
  virtual ~DBValueContext() = default;

  virtual Locale GetLocale(DBFileUser const& /*fileUser*/) { return Locale(); }
  // The number of this opening of the file, which no other ever gets: an address would come again. 0 is that
  // of no file.
  virtual std::uint32_t GetOpening(DBFileUser const& /*fileUser*/) { return 0; }
  virtual HBFile* GetTempFile(DBFileUser const& /*fileUser*/) { return nullptr; }
  virtual void PurgeTempFile(DBFileUser const& /*fileUser*/) {}
  // What relative paths in its values count from, one after the other.
  virtual std::vector<UniversalPath> GetParentPaths(DBFileUser const& /*fileUser*/) { return {{}}; }
  // Guests would see files of their host.
  virtual bool MayReadFiles(DBFileUser const& /*fileUser*/) { return true; }
  // Whoever shares a file writes its formulas, and sees what they leave in its records.
  virtual bool MayFormulasRead(DBFileUser const& /*fileUser*/, UniversalPath const& /*file*/) { return true; }
  // Null when both files number their fonts alike. The first, given by its opening, may have been closed.
  virtual std::unique_ptr<StyleTranslator> MakeFontTranslator(std::uint32_t /*from*/,
                                                              DBFileUser const& /*to*/) {
    return nullptr;
  }
  // Rewrites find criteria for another locale.
  virtual void TranslateRequest(DBData& /*criteria*/, DBDataType /*type*/, Locale const& /*to*/) {}

  virtual DBDataType GetDataType(DBField const& /*field*/) { return kDataText; }
  virtual Locale::Type GetIndexLanguage(DBField const& /*field*/) { return Locale::kSystem; }
  virtual Locale GetLocale(DBField const& /*field*/) { return Locale(); }  // of its file

  // Null when every row may be seen.
  virtual std::unique_ptr<DBRowFilter> MakeAccessFilter(DBFileUser const& /*fileUser*/,
                                                        HBSerialKey<5> const& /*table*/) {
    return nullptr;
  }
  virtual std::unique_ptr<DBRowFilter> MakePortalFilter(DBFileUser const& /*fileUser*/,
                                                        HBSerialKey<5> const& /*table*/,
                                                        DBFilterCalc& /*filter*/) {
    return nullptr;
  }

private:
  static DBValueContext sNone;
  static inline DBValueContext* sInstance = &sNone;
};

inline DBValueContext DBValueContext::sNone;

}  // namespace Velmar
