#pragma once

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "vaultine/valuelists/DBFieldValues.h"

namespace Velmar {

// The values of lists that were generated: sessions ask for the same ones again and again. A file has those for all who use
// it, and each file user has his own, which go with him. Any thread may use it.
class DBValueListCache {
public:
  // Which values are meant, and all that they depend on. It is taken before they are generated: what changes
  // meanwhile makes them outdated at once.
  struct Place {
    std::string name;
    std::vector<std::uint64_t> stamp;
    bool isPersonal = false;  // they are one file user's
  };
  static Place MakePlace(DBFileUser& fileUser, DBFieldValuesSpec const& spec);
  static Place MakePlace(DBValueList const& typedValues, DBDataType type);

  RefCountedObjPtr<DBValueListData> Find(Place const& place);
  void Clear();
  void Store(Place const& place, RefCountedObjPtr<DBValueListData> const& data);

private:
  struct Entry {
    std::vector<std::uint64_t> stamp;
    RefCountedObjPtr<DBValueListData> data;
  };
  std::mutex mMutex;
  std::map<std::string, Entry> mEntries;
};

}  // namespace Velmar
