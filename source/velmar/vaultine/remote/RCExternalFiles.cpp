// Large files go around the calls: to the web service of the host's application, which gives them back to the host.

#include <algorithm>
#include <mutex>
#include <set>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBTaskKind.h"
#include "QNFileTransferWebServicesClient.h"
#include "RCConnection.h"
#include "WebServiceRequestor.h"
#include "filetransfer/FileTransferReply.h"
#include "support/ApplicationInfo.h"
#include "support/Clock.h"
#include "support/Directory.h"
#include "support/File.h"
#include "support/Task.h"
#include "support/Unicode.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"

namespace Velmar {

namespace {

// Below the container: what was sent, as a name and the types of its streams.
constexpr HBKey<2> KPathString(0x82);

// Services that have kept somebody waiting. Whoever comes next has little patience with them, until one has taken a file again.
class SilentServices {
public:
  using Binding = QNFileTransferClient::NetworkBinding;

  bool Has(Binding const& service) {
    std::lock_guard const lock(mMutex);
    return mServices.contains({service.host, service.port});
  }
  void Note(Binding const& service, bool isSilent) {
    std::lock_guard const lock(mMutex);
    if (isSilent) {
      mServices.emplace(service.host, service.port);
    } else {
      mServices.erase({service.host, service.port});
    }
  }
  static std::uint32_t GetPatience() { return std::min<std::uint32_t>(sFileTransferPatience, 5); }
  static bool Answers(Binding const& service) {
    WebServiceRequestor requestor;
    WebServiceRequestor::Headers headers;
    std::string reply;
    requestor.SetHost(service.host, static_cast<std::uint32_t>(service.port));
    requestor.SetSSL(service.securityMode == 1, service.verifyServerCertificate, false);
    return requestor.SendRequest(WebServiceRequestor::kGet,
                                 '/' + QNFileTransferClient::sQNDefaultWebService + "/serverinfo", headers,
                                 reply, GetPatience(), {}, GetPatience()) != kErrorTimeout;
  }

private:
  std::mutex mMutex;
  std::set<std::pair<unistring, int>> mServices;
} sSilentServices;

struct Sending {
  Task task;
  std::uint32_t patience;  // seconds
  std::int64_t count = -1;
  Tick since{};  // nothing more has gone
  bool isStuck = false;
};

bool FollowSending(std::int64_t count, void* context) {
  auto& sending = *static_cast<Sending*>(context);
  if (std::exchange(sending.count, count) != count) sending.since = Tick::CurrentTick();
  sending.isStuck = sending.since.DiffCurrentSecs() >= sending.patience;
  return !sending.isStuck && sending.task.Continue(count);
}

unistring ToUpper(unistring text) {
  std::transform(text.begin(), text.end(), text.begin(), [](char16_t c) { return Unicode::ToUpper(c); });
  return text;
}

// Where the host's application wants the files of the database.
Error GetUploadName(QNFileTransferWebServicesClient& client, unistring const& database, unistring& name) {
  std::vector<QNFileTransferClient::HostFileProps> files;
  if (Error const error = client.GetHostFiles(files); error != 0) return error;
  unistring const wanted = ToUpper(u"/" + database);
  for (QNFileTransferClient::HostFileProps const& file : files) {
    if (!ToUpper(file.uri).ends_with(wanted)) continue;
    std::string databasePlace;
    std::string containersPlace;
    Error const error = client.GetDatabaseUploadInfo(file.uri, databasePlace, containersPlace);
    if (error == 0 && (containersPlace.empty() || !name.ConvertFromUTF8URL(containersPlace)))
      return kErrorBadReply;
    return error;
  }
  return kErrorDoesNotExist;
}

}  // namespace

Error RCUploadBinaryData::UploadExternalFiles(DBBinaryData& value, std::vector<QuadChar>& types,
                                              unistring& name) {
  types.clear();
  int port = 0;
  bool isEncrypted = false;
  RCConnection const& connection = GetConnection();
  if (connection.GetRemoteApplicationType() != ApplicationInfo::kServer ||
      !connection.GetRemoteWebServiceSettings(port, isEncrypted))
    return kErrorNotAvailable;
  // Who has an encrypted connection expects that of his pictures and his session, too.
  if (connection.IsEncrypted() && !isEncrypted) return kErrorNotAvailable;
  std::vector<UniversalPath> files;
  std::vector<unistring> names;
  std::int64_t size = 0;
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    QuadChar const type = value.GetType(i);
    UniversalPath const path = value.GetStreamFilePath(type);
    if (!type.IsRemotableType() || path.GetName().empty() || !path.Exists()) continue;
    files.push_back(path);
    names.push_back(type.GetQuadAsText());
    types.push_back(type);
    size += value.GetSize(i);
  }
  if (files.empty()) return kErrorMissing;
  std::uint64_t const session = std::uint64_t{connection.GetConnectionId()} << 32 | GetSessionId();
  std::string const key = std::to_string(session);
  QNFileTransferWebServicesClient client(&key, nullptr, QNFileTransferClient::sQNDefaultWebService);
  QNFileTransferClient::NetworkBinding binding;
  binding.host = connection.GetRemoteAddress().GetAddressNoBrackets();
  binding.bindingType = 2;
  binding.securityMode = isEncrypted;
  binding.port = port;
  bool const wasSilent = sSilentServices.Has(binding);
  if (wasSilent && !SilentServices::Answers(binding)) return kErrorTimeout;
  Error error = client.Initialize(binding);
  if (error == 0 && name.empty()) error = GetUploadName(client, mDatabase, name);
  Sending sending{{kCopying, Task::kCancellable, 0, size},
                  wasSilent ? SilentServices::GetPatience() : sFileTransferPatience};
  if (error == 0) {
    sending.task.Begin();
    error = client.UploadFiles(files, name, 0, {}, &FollowSending, &sending, &names);
  }
  if (error == 0 || error == kErrorTimeout || sending.isStuck) sSilentServices.Note(binding, error != 0);
  return error;
}

// A failure leaves them where they are: then they travel with the others.
void RCUploadBinaryData::SendExternalFiles(DBBinaryData& value, HBPosition& position) {
  std::vector<QuadChar> types;
  unistring name;
  if (UploadExternalFiles(value, types, name) != 0) return;
  HBPosition references;
  references.PutAnchor(position, KFileReferences);
  references.Put(KPathString, name);
  for (QuadChar const type : types) {
    references.Put(DBBinaryData::MakeDataKey(type), nullptr, 0);
    value.Remove(type);
    value.Add(type);
  }
}

Error RCUploadBinaryData::ReceiveExternalFiles(HBPosition const& position, DBBinaryData& value,
                                               UniversalPath& folder) {
  HBPosition references;
  if (!references.GetAnchor(position, KFileReferences)) return 0;
  auto const load = DBContainerCalls::GetRCLoadWebServiceStreamsCall();
  unistring name;
  if (!load || HBPosition(references).Get(KPathString, name) == HBPosition::kNoNode || name.empty())
    return kErrorMissing;
  std::vector<QuadChar> types;
  HBKey<255> key;
  while (references.GetNext(key) != HBPosition::kNoNode) {
    if (key.Length() == 5) types.push_back(DBBinaryData::ExtractDataType(HBKey<5>(key)));
  }
  return load(name, types, value, folder);
}

}  // namespace Velmar
