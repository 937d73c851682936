/*
 * Delays what is told of changes until a keeper on the thread ends, and merges notices of the same
 * thing. The keepers of a thread form a stack, linked from sInner outwards by mOuter.
 * TellOfCatalogs and TellOfData look for a keeper that fits and queue the notice there, or tell it
 * directly when there is none. The queue is told when its keeper ends, unless Take has handed it
 * over before.
 */
#include "vaultine/schema/KeptNotices.h"

#include <algorithm>
#include <utility>

#include "DBFileUser.h"
#include "DBTableProxy.h"
#include "support/Application.h"
#include "support/MemoryReserve.h"

namespace Velmar {

KeptNotices::KeptNotices(Which which) noexcept
    : mWhich(which), mTurn(ApplicationsTurn::GetDepth()), mOuter(std::exchange(sInner, this)) {}

void KeptNotices::Tell() {
  // This one leaves the stack first: what is reported during the telling must not be added to the
  // list that is being walked.
  sInner = mOuter;
  for (Notice const& notice : mNotices) notice.Tell();
}

std::function<void()> KeptNotices::Take() {
  if (mNotices.empty()) return nullptr;
  // The exchange empties the queue, so the destructor doesn't tell the same notices again.
  return [notices = std::exchange(mNotices, {})] {
    for (Notice const& notice : notices) notice.Tell();
  };
}

void KeptNotices::Notice::Tell() const {
  std::shared_ptr<DBFileUser> const owner = fileUser.lock();  // who heard of another one may have closed it
  if (!owner) return;
  if (kind == 0) return TellApplication([&] { owner->OnCatalogChange(place, KNull); });
  // The proxy is looked up anew by its key, since it may have gone in the meantime; then there is
  // nothing to tell.
  DBTableProxy* const table = owner->FindTableProxy(place);
  if (table) TellApplication([&] { owner->OnDataChange(kind, *table, nullptr, field ? &*field : nullptr); });
}

bool KeptNotices::Notice::IsOfSame(Notice const& other) const {
  // Kinds of data may differ here, as Keep joins them. Comparing owners in both directions also
  // works for file users that have already gone.
  return (kind == 0) == (other.kind == 0) && place == other.place && field == other.field &&
         !fileUser.owner_before(other.fileUser) && !other.fileUser.owner_before(fileUser);
}

// The outermost one, or null when it is to be told at once.
KeptNotices* KeptNotices::FindKeeper(DBFileUser& fileUser, Which which) {
  KeptNotices* keeper = nullptr;
  // The walk goes outwards and overwrites what it found, so the outermost fitting keeper remains.
  // It stops at the first one from another depth of turns.
  for (KeptNotices* each = sInner; each && each->mTurn == ApplicationsTurn::GetDepth(); each = each->mOuter) {
    if (each->mWhich >= which) keeper = each;
  }
  // A file user that no shared pointer owns can't be held weakly until later, so its notices are
  // told at once.
  return keeper && !fileUser.weak_from_this().expired() ? keeper : nullptr;
}

void KeptNotices::Keep(Notice notice) {
  MemoryReserve const reserve;  // what has happened has to be told
  auto const same = std::find_if(mNotices.begin(), mNotices.end(),
                                 [&](Notice const& each) { return each.IsOfSame(notice); });
  if (same != mNotices.end()) {
    // Kinds 0x1100 and 0x1200 of one table become 0x1300. The joined notice moves to the end, so
    // A, B, A is told as B, A.
    notice.kind |= same->kind;
    mNotices.erase(same);
  }
  mNotices.push_back(std::move(notice));
}

void KeptNotices::TellOfCatalogs(DBFileUser& fileUser, HBAbstractKey const& path) {
  if (KeptNotices* const keeper = FindKeeper(fileUser, kOfCatalogs))
    return keeper->Keep({fileUser.weak_from_this(), HBKey<255>(path)});
  TellApplication([&] { fileUser.OnCatalogChange(path, KNull); });
}

void KeptNotices::TellOfData(DBTableProxy& table, std::uint32_t kind, HBSerialKey<9> const* row,
                             DBFieldSpec const* field) {
  constexpr std::uint32_t kKinds = 0x700;
  constexpr std::uint32_t kOwn = 0x1000;  // others' changes are told when the application asks for news
  DBFileUser& fileUser = table.GetFileUser();
  // Apart from the bits of kKinds exactly kOwn must be set: 0x1100 can be kept, while 0x100 is
  // told at once.
  KeptNotices* const keeper = (kind & ~kKinds) == kOwn ? FindKeeper(fileUser, kAll) : nullptr;
  if (keeper) {
    Notice notice{fileUser.weak_from_this(), HBKey<255>(table.GetTableKey()), kind};
    if (field && !row) notice.field = *field;  // the one value that a table has of it
    return keeper->Keep(std::move(notice));
  }
  TellApplication([&] { fileUser.OnDataChange(kind, table, row, field); });
}

}  // namespace Velmar
