#include "vaultine/find/DBFinds.h"

#include "DBRelatedSet.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/DBRequestValidator.h"
#include "vaultine/records/DBCascader.h"
#include "vaultine/sessions/DBSessions.h"

namespace Velmar {

void InstallFinds() {
  DBRelatedSet::Install(DBJoin::FindRelated);
  DBCascader::Install(DBJoin::FindDeletedWith);
  InstallValuesOfHosts();
  InstallOrdersOfHosts();
  InstallUniqueValuesOfHosts();
  InstallRequestTranslator([](DBData& criteria, DBDataType type, Locale const& to) {
    DBRequestTranslator(criteria, type, to).Translate();
  });
}

}  // namespace Velmar
