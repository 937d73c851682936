#include "vaultine/remote/RCLogin.h"

#include "DBData.h"
#include "DBPassword.h"
#include "DBUserAccount.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "RCConnection.h"
#include "ZORO.h"
#include "support/Digits.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostLogin.h"

namespace Velmar {

// The request, from its end: file, 4 bytes; mode, 1; name of the session; four values of the environment, the last one first;
// account, password, kind of client and further credentials, all hidden; version, 2; the other five values; 1 with a new
// password, hidden too, and else 0; flags, 2.
// The answer: what goes with some errors; version, 2; key of the account; error, 2.

namespace {

constexpr std::uint16_t kProtocol = 8;
constexpr std::uint32_t kMostName = 200;
constexpr int kFirstBehind = GuestEnvironment::kSystemVersion;  // the others stand behind the credentials

}  // namespace

struct RCLogin::Request {
  std::int32_t file = 0;
  Mode mode = kNew;
  unistring sessionName;
  DBAuthenticationInfo credentials;
  std::optional<unistringSecure> newPassword;
  GuestEnvironment environment;
};

PasswordHash RCLogin::MakeHash(std::uint32_t fileNumber) const {
  PasswordHash hash(DBPassword::kHashSize);
  static_cast<void>(
      PasswordHash::ComputePasswordHash(ToDigits(fileNumber), GetConnection().GetConnectionKey().GetBytes(),
                                        DBPassword::kSaltSize, DBPassword::GetPepper(), 1, hash));
  return hash;
}

// --- The guest ---------------------------------------------------------------------------------------------

DBError RCLogin::Call(DBFileUser& fileUser, std::uint32_t fileNumber, DBAuthenticationInfo& credentials,
                      Mode mode, unistring const* newPassword, HBAbstractKey& account) {
  Request request;
  request.file = fileUser.GetMainFile()->GetRemoteSerialNumber();
  request.mode = mode;
  request.sessionName = fileUser.GetSession().GetSessionName();
  // Hosts of the cloud see the address of a gateway. So the session's name brings the guest's own.
  if (credentials.GetIsOAuth() && MayHaveToken(GetConnection())) {
    unistring const address = ZORO::GetInstance().GetClientSourceIP();
    if (!address.empty()) request.sessionName += u'\uE000' + address;
  }
  request.credentials = credentials;
  if (newPassword) request.newPassword.emplace(*newPassword);
  for (std::size_t i = 0; i < GuestEnvironment::kValues; ++i) {
    DBTempDataPtr value;
    static_cast<void>(fileUser.GetValue(GuestEnvironment::kKinds[i].selector, nullptr, 1, *value));
    request.environment.values[i] = value->GetAsText().AsUnistring();
  }
  PasswordHash const hash = MakeHash(fileNumber);
  PushRequest(request, hash);

  if (Error const error = Send(); error != 0) return error;
  if (GetTransactionLength() < 2) return kErrorHostLost;
  DBError error = Pop<std::uint16_t>();
  HBKey<255> key(KNull);
  Pop(key);
  account = key;
  Pop<std::uint16_t>();
  if (HasFailed()) return kErrorHostLost;
  // By the name alone nobody logs in again. The type tells that a token has let him in.
  if (std::uint32_t const type = credentials.GetAccountType(); error == 0 && credentials.GetIsOAuth()) {
    credentials.SetToUserNamePassword(Pop<unistring>(), {}, true);
    credentials.SetAccountType(type);
  }
  PopNextStep(*this, hash, error);
  if (error == kErrorPasswordTooShort) error.Set(DBMinPassLengthError(Pop<std::uint16_t>()));
  return error;
}

void RCLogin::PushRequest(Request const& request, PasswordHash const& hash) {
  auto const pushValues = [&](int first, int end) {
    for (int i = first; i < end; ++i)
      Push(request.environment.values[i], GuestEnvironment::kKinds[i].mostBytes);
  };
  DBAuthenticationInfo const& credentials = request.credentials;
  bool const isPagelane = credentials.GetPrivilegeExtension().CaseInsensitiveEqual(u"qnpagelane");
  Push(std::uint16_t{isPagelane});
  if (request.newPassword) PushEncrypt(hash, request.newPassword->Get());
  Push(std::uint8_t{request.newPassword.has_value()});
  pushValues(0, kFirstBehind);
  Push(kCallVersion);
  std::vector<char> const& more = credentials.GetNTAuthentication();
  PushEncrypt(hash, more.data(), static_cast<std::uint16_t>(more.size()));
  PushEncrypt(hash, credentials.GetPrivilegeExtension());
  PushEncrypt(hash, credentials.GetPassword());
  PushEncrypt(hash, credentials.GetUserNameW());
  pushValues(kFirstBehind, GuestEnvironment::kValues);
  Push(request.sessionName, kMostName);
  Push(static_cast<std::uint8_t>(request.mode));
  Push(request.file);
}

// --- The host ----------------------------------------------------------------------------------------------

bool RCLogin::Perform() {
  Request request;
  Pop(request.file);
  HBKey<255> account(KNull);
  DBError error = kErrorFileClosed;
  PasswordHash hash(DBPassword::kHashSize);
  bool isOAuth = false;
  if (auto const file = FindSharedFile(request.file)) {
    DBFile const& main = *file->GetMainFile();
    hash = MakeHash(main.GetRndSeed() + main.InternalCreation());
    PopRequest(request, hash);
    if (HasFailed()) return false;
    isOAuth = request.credentials.GetIsOAuth();
    error = Login(*file, request, account);
  }
  ResetPerformPush();
  if (error == kErrorPasswordTooShort) {
    DBMinPassLengthError const* const detail = DBMinPassLengthError::Retrieve(error);
    Push(std::uint32_t{detail ? static_cast<std::uint32_t>(detail->GetMinLength()) : 0});
  }
  PushNextStep(*this, hash, error);
  if (error == 0 && isOAuth) Push(request.credentials.GetUserNameW());
  Push(kProtocol);
  if (error != 0 && error != kErrorPasswordExpired) account.Clear();
  Push(account);
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return true;
}

// It stays as long as the login, and he may send any.
void RCLogin::PopShort(unistring& text, std::size_t most) {
  Pop(text);
  if (text.size() > most) text = unistring(text.substr(0, most));
}

void RCLogin::PopRequest(Request& request, PasswordHash const& hash) {
  auto const popValues = [&](int first, int end) {
    for (int i = end; i-- > first;)
      PopShort(request.environment.values[i], GuestEnvironment::kKinds[i].mostBytes);
  };
  request.mode = static_cast<Mode>(Pop<std::uint8_t>());
  PopShort(request.sessionName, kMostName);
  popValues(kFirstBehind, GuestEnvironment::kValues);
  unistring name, password, extension;
  PopEncrypt(hash, name);
  PopEncrypt(hash, password);
  PopEncrypt(hash, extension);
  request.credentials = DBAuthenticationInfo(name, password);
  password.SecureClear();
  request.credentials.SetPrivilegeExtension(extension);
  void* more = nullptr;
  std::uint16_t size = 0;
  PopEncrypt(hash, more, size);
  if (size > 0) request.credentials.SetNTAuthentication(more, size);
  request.credentials.ExtractOAuth();
  auto const version = Pop<std::uint16_t>();
  popValues(0, kFirstBehind);
  if (Pop<std::uint8_t>() == 1) {
    PopEncrypt(hash, password);
    request.newPassword.emplace(password);
    password.SecureClear();
  }
  if (version >= kCallVersion) Pop<std::uint16_t>();
}

// What anybody could build opens nothing.
DBError RCLogin::Login(NetHostInternalFileUser& file, Request& request, HBAbstractKey& account) const {
  DBAuthenticationInfo::AuthTypes const type = request.credentials.GetType();
  if (type == DBAuthenticationInfo::kNone || type == DBAuthenticationInfo::kDefaultAdministrator)
    return kErrorNoSession;
  if (request.credentials.GetPrivilegeExtension().empty())
    request.credentials.SetPrivilegeExtension(u"qnapp");
  // His process has been told what the host's program allows. But it may be anybody's.
  auto const& host = static_cast<NetHostSession const&>(file.GetSession());
  unistring const& name = request.credentials.GetUserNameW();
  if (name.CaseInsensitiveEqual(DBUserAccount::sGuestAccountName) &&
      !host.IsGuestAccountAllowed(file.GetMainFile()))
    return kErrorAccountInactive;
  // The usual login of the file is everybody's, but the host tells nobody its password.
  DBUserAccountCatalog const& accounts = file.GetUserAccountCatalog();
  if (request.credentials.GetPassword().empty() && host.IsAutoLoginAllowed(file.GetMainFile()) &&
      name.CaseInsensitiveEqual(accounts.GetDocumentDefaultUserName()))
    request.credentials.SetNewPassword(accounts.GetDocumentDefaultPassword());
  if (request.mode == kCheck) return CheckLogin(file, request.credentials, *this, account);
  return HostLoginFileUser(file, request.credentials, *this, request.newPassword.has_value(),
                           [&] { return Open(file, request, account); });
}

DBError RCLogin::Open(NetHostInternalFileUser& file, Request& request, HBAbstractKey& account) const {
  unistring const* const newPassword = request.newPassword ? &request.newPassword->Get() : nullptr;
  GuestIndex& index = static_cast<NetHostSession&>(file.GetSession()).GetIndex();
  NetGuestId const id{&GetConnection(), GetSessionId(), request.file};
  RefCountedObjPtr<NetGuestFile> guest = index.Find(id);
  if (!guest == (request.mode == kReplace)) return guest ? kErrorSingleUser : kErrorBadReply;
  DBError error;
  if (guest) {
    error = guest->Relogin(request.credentials, newPassword);
  } else {
    if (file.IsAboutToClose() && !GetConnection().hasComeBack) return kErrorSingleUser;
    if (!index.HasRoom(GetConnection())) return kErrorTooManyGuests;
    guest = new NetGuestFile(id, request.sessionName, request.environment);
    error = guest->Login(file, request.credentials, newPassword);
    if (error == 0) index.RemoveFormer(id);  // now that he has proved who he is
    if (error == 0) error = index.Add(guest);
  }
  if (error != 0) return error;
  account = guest->GetFileUser().GetUserAccountKey();
  request.credentials =
      guest->GetFileUser().GetAuthenticationInfo();  // whose name a service may have found out
  return 0;
}

// --- Logout ------------------------------------------------------------------------------------------------

void RCLogout::Call(RCConnectionPtr const& connection, std::uint32_t session, std::int32_t file) {
  static_cast<void>(
      RCLogout(connection, 81, kHeaderSize, session, file).Send());  // a lost host knows by itself
}

bool RCLogout::Perform() {
  if (std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false))
    host->GetIndex().Remove({&GetConnection(), GetSessionId(), static_cast<std::int32_t>(GetFileId())});
  ResetPerformPush();
  return true;
}

}  // namespace Velmar
