// Says to a host whatever a guest's process may say after his login. Build with clang:
//   cmake -B build/fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined,fuzzer-no-link
//   ninja -C build/fuzz HostFuzz && build/fuzz/tests/HostFuzz -detect_leaks=0 CORPUS
#include "../remote/SharedShop.h"
#include "Check.h"
#include "NetHostSession.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

class AnyCall : public SharedShop {
public:
  AnyCall() {
    InstallFinds();
    SetUp();
    AddGuest(u"Boss", u"oak", DBPrivileges::KFullAccess());
    LogIn();
  }
  // An input begins as a call does, but for its number, session and file.
  void Take(std::string bytes) {
    if (bytes.size() < RCTransaction::kHeaderSize) return;
    auto* const call = reinterpret_cast<unsigned char*>(bytes.data());
    if (call[0] == 75 || call[0] == 80) return;  // passwords are slow
    PutBig32(call + 4, ++mCount);
    PutBig32(call + 8, mGuest.GetSessionID());
    PutBig32(call + 12, static_cast<std::uint32_t>(file->GetMainFile()->GetSerialNumber()));
    auto const length = static_cast<std::uint32_t>(bytes.size());
    std::string room = bytes + std::string(1 << 18, '\0');
    RCNetworkStack::Get().DispatchTransaction(mLine.get(), static_cast<std::uint32_t>(room.size()),
                                              reinterpret_cast<unsigned char*>(room.data()), length);
    if (call[0] != 81 && mCount % 1000 != 0) return;
    Check(file->GetMainFile()->Verify(nullptr) == 0);
    session.ProcessNotifications();
    LogIn();
  }

private:
  void TestBody() override {}
  void LogIn() {
    if (mFile) static_cast<void>(mGuest.CloseFileUser(mFile));
    Check(mGuest.OpenFileUser(mFile, path) == 0);
    GuestIndex& guests = DBSession::GetNetHostSession(false)->GetIndex();
    mLine =
        RCConnectionPtr(&guests.GetGuests(file->GetMainFile()->GetSerialNumber()).front()->GetConnection());
  }
  DBSession mGuest{DBAuthenticationInfo(u"Boss", u"oak")};
  std::shared_ptr<DBFileUser> mFile;
  RCConnectionPtr mLine;
  std::uint32_t mCount = 0;
};

}  // namespace Velmar

extern "C" int LLVMFuzzerTestOneInput(char const* data, std::size_t size) {
  static Velmar::AnyCall& call = *new Velmar::AnyCall;
  call.Take({data, size});
  return 0;
}
