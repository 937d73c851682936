#pragma once

#include <atomic>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

#include "vaultine/schema/DBFormerRows.h"

namespace Velmar {

class DBFile;

// What a host keeps for a login that reads records which belong together: those that others have changed since, as they were. Any
// thread may call it.
class GuestMoments {
public:
  // For who comes over this line. Each gets two thirds of what the others have left, as with their locks: so there is always room for
  // somebody else.
  explicit GuestMoments(void const* line);
  static inline std::atomic<std::size_t> sMostMemory{256 << 20};  // of all guests together

  struct Table {
    HBSerialKey<5> key;
    std::vector<HBKey<10>> fields;
  };
  void Begin(std::uint32_t number, DBFile& file, std::vector<Table> const& tables);
  // What has come since the last time. False: it isn't known any more, or was too much.
  struct News {
    HBSerialKey<5> table;
    DBFormerRows::News lately{};
    std::vector<std::pair<std::uint64_t, std::string>>
        wanted{};  // as they are, since nobody has changed them
  };
  using Rows = std::map<HBSerialKey<5>, std::vector<std::uint64_t>>;
  bool Take(std::uint32_t number, DBFile& file, Rows const& wanted, std::vector<News>& news);
  void End(std::uint32_t number);
  void Clear();

private:
  struct Kept {
    Kept(Table const& known, DBFormerRows::Account& account) : table(known), rows(&account) {}
    ~Kept() {
      if (readers) readers->Remove(rows);
    }
    void Read(DBFile& file, std::vector<std::uint64_t> rows, News& news) const;
    Table const table;
    std::shared_ptr<DBTableReaders> readers{};
    DBFormerRows rows;
  };
  using Moment = std::shared_ptr<std::list<Kept>>;

  DBFormerRows::Account& mAccount;
  std::mutex mMutex;
  std::map<std::uint32_t, Moment> mMoments;
};

}  // namespace Velmar
