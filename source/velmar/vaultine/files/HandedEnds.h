#pragma once

#include <functional>

namespace Velmar {

class DBSession;

// The ends of file users that a session's application takes over, to run them on a thread of its own. That may never get to them, and
// their files must not stay open for it.
class HandedEnds {
public:
  // What the application gets for the end. It comes once: when this is called, when the last copy of it goes, or with the session.
  static std::function<void()> Hand(DBSession const& session, std::function<void()> end);
  static void RunAll(DBSession const& session);  // and waits for one under way
};

}  // namespace Velmar
