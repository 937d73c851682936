/*
 * Keeps each end in a shared list until it has run, so that the application's call, the loss of
 * its last copy and the session can all ask for it, and it still runs once.
 */
#include "vaultine/files/HandedEnds.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Velmar {

namespace {

struct End {
  void Run();

  DBSession const* session;
  std::function<void()> work;
  std::once_flag once = {};
};

std::mutex sMutex;
auto& sEnds = *new std::vector<std::shared_ptr<End>>;  // the application's queue may outlive static objects

// Noted until it has ended, so that the session waits for it.
void End::Run() {
  std::call_once(once, work);
  std::lock_guard const lock(sMutex);
  std::erase_if(sEnds, [this](auto const& end) { return end.get() == this; });
}

}  // namespace

std::function<void()> HandedEnds::Hand(DBSession const& session, std::function<void()> work) {
  std::shared_ptr<End> const end(new End{&session, std::move(work)});
  {
    std::lock_guard const lock(sMutex);
    sEnds.push_back(end);
  }
  // A shared pointer calls its deleter even for null, so this runs the end when the last copy
  // goes.
  std::shared_ptr<void> const whenDropped(nullptr, [end](void*) { end->Run(); });
  return [end, whenDropped] { end->Run(); };
}

void HandedEnds::RunAll(DBSession const& session) {
  for (;;) {
    std::shared_ptr<End> next;
    {
      std::lock_guard const lock(sMutex);
      auto const found =
          std::find_if(sEnds.begin(), sEnds.end(), [&](auto const& end) { return end->session == &session; });
      if (found == sEnds.end()) return;
      // Held here because Run takes the end off the list, and run only after unlocking because Run
      // locks the same mutex.
      next = *found;
    }
    next->Run();
  }
}

}  // namespace Velmar
