#pragma once

#include "support/Locks.h"

namespace Velmar {

// Held by whoever opens a file while the application is asked for its pass phrase: it is asked one thing at a time, and the engine
// doesn't end meanwhile. Taken before the list of open files.
inline auto& gPassPhraseQuestions = *new ReentrantMutex;

}  // namespace Velmar
