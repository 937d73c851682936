#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "DBFieldSpec.h"
#include "HBKey.h"

namespace Velmar {

class DBFileUser;
class DBTableProxy;

// Whoever hears of a change may wait for another thread of the application, which may wait for locks of the one that tells him. So what
// there is to tell is kept while one of these exists on the thread, and told in its order once the outermost one ends: behind the locks.
class KeptNotices {
public:
  enum Which : std::uint8_t { kOfCatalogs, kAll };  // with those of records that this session changes
  explicit KeptNotices(Which which = kAll) noexcept;
  ~KeptNotices() noexcept(false) { Tell(); }
  KeptNotices(KeptNotices const&) = delete;
  KeptNotices& operator=(KeptNotices const&) = delete;

  // For who keeps locks beyond its end: tells them when it is called. It is empty when there are none.
  std::function<void()> Take();

  // DBFileUser::OnCatalogChange hears of it, now or later.
  static void TellOfCatalogs(DBFileUser& fileUser, HBAbstractKey const& path);
  // The same for DBFileUser::OnDataChange. Later it hears once of all records of a table.
  static void TellOfData(DBTableProxy& table, std::uint32_t kind, HBSerialKey<9> const* row,
                         DBFieldSpec const* field);

private:
  struct Notice {
    void Tell() const;
    bool IsOfSame(Notice const& other) const;
    std::weak_ptr<DBFileUser> fileUser;
    HBKey<255> place;        // a path of catalogs, or a table
    std::uint32_t kind = 0;  // none: of catalogs
    std::optional<DBFieldSpec> field{};
  };
  static KeptNotices* FindKeeper(DBFileUser& fileUser, Which which);
  void Keep(Notice notice);
  void Tell();

  static inline constinit thread_local KeptNotices* sInner = nullptr;
  Which const mWhich;
  int const mTurn;
  KeptNotices* const mOuter;
  std::vector<Notice> mNotices;
};

}  // namespace Velmar
