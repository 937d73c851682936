#include "network/orb/ORBExceptions.h"

#include <boost/exception/diagnostic_information.hpp>

#include "support/Debug.h"

namespace Velmar {

namespace {

constexpr int kUnusual = 2;   // levels: what a working network never does,
constexpr int kNetwork = 41;  // and what every network does now and then

char const* Shown(char const* text) noexcept { return text ? text : "<0>"; }

}  // namespace

void LogCorbaSystemException(char const* function, CORBA::SystemException const& exception, char const* step,
                             int printLevel) {
  DebugPrint(printLevel) << function << "() caught a CORBA::SystemException from " << Shown(step)
                         << ", exception name = " << Shown(exception._name())
                         << ", minor = " << Shown(exception.NP_minorString());
}
void LogCorbaException(char const* function, CORBA::Exception const& exception, char const* step,
                       int printLevel) {
  DebugPrint(printLevel) << function << "() caught a CORBA::Exception from " << Shown(step)
                         << ", exception name = " << Shown(exception._name());
}
void LogOmniFatalException(char const* function, omniORB::fatalException const& exception, char const* step,
                           int printLevel) {
  DebugPrint(printLevel) << function << "() caught an omniORB::fatalException from " << Shown(step)
                         << ", file = " << Shown(exception.file()) << ", line = " << exception.line()
                         << ", mesg = " << Shown(exception.errmsg());
}
void LogStdException(char const* function, std::exception const& exception, char const* step,
                     int printLevel) {
  DebugPrint(printLevel) << function << "() caught a std::exception from " << Shown(step)
                         << ", exception = " << Shown(exception.what());
}
void LogBoostException(char const* function, boost::exception const& exception, char const* step,
                       int printLevel) {
  DebugPrint(printLevel) << function << "() caught a boost::exception from " << Shown(step)
                         << ", exception = " << boost::diagnostic_information(exception);
}
void LogUnknownException(char const* function, char const* step, int printLevel) {
  DebugPrint(printLevel) << function << "() caught an exception from " << Shown(step);
}

ORBFailure LogORBException(char const* function, char const* step) {
  try {
    throw;
  } catch (CORBA::MARSHAL const& exception) {
    LogCorbaSystemException(function, exception, step, kUnusual);
    return ORBFailure::kSystem;
  } catch (CORBA::SystemException const& exception) {
    LogCorbaSystemException(function, exception, step, kNetwork);
    return ORBFailure::kSystem;
  } catch (CORBA::Exception const& exception) {
    LogCorbaException(function, exception, step, kNetwork);
    return ORBFailure::kCorba;
  } catch (omniORB::fatalException const& exception) {
    LogOmniFatalException(function, exception, step, kNetwork);
    return ORBFailure::kFatal;
  } catch (std::exception const& exception) {
    LogStdException(function, exception, step, kUnusual);
    return ORBFailure::kStandard;
  } catch (...) {
    LogUnknownException(function, step, kUnusual);
    return ORBFailure::kUnknown;
  }
}

}  // namespace Velmar
