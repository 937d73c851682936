#pragma once

#include <exception>

#include <omniORB4/CORBA.h>

#include "support/SignalBlock.h"

namespace boost {
class exception;
}

namespace Velmar {

// Each writes one line, when the level is printed. A null step is unknown.
void LogCorbaSystemException(char const* function, CORBA::SystemException const& exception, char const* step,
                             int printLevel);
void LogCorbaException(char const* function, CORBA::Exception const& exception, char const* step,
                       int printLevel);
void LogOmniFatalException(char const* function, omniORB::fatalException const& exception, char const* step,
                           int printLevel);
void LogStdException(char const* function, std::exception const& exception, char const* step, int printLevel);
void LogBoostException(char const* function, boost::exception const& exception, char const* step,
                       int printLevel);
void LogUnknownException(char const* function, char const* step, int printLevel);

// What the ORB throws at whoever calls it.
enum class ORBFailure : int { kNone = 0, kUnknown = 1, kStandard = 2, kFatal = 4, kCorba = 5, kSystem = 6 };
ORBFailure LogORBException(char const* function, char const* step);  // the one that was caught just now

template <class Call>
ORBFailure CallORB(char const* function, char const* step, Call&& call) {
  BrokenPipeBlock const pipes;
  try {
    call();
    return ORBFailure::kNone;
  } catch (...) {
    return LogORBException(function, step);
  }
}

}  // namespace Velmar
