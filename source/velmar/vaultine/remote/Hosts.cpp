#include "vaultine/remote/Hosts.h"

#include <algorithm>

#include "DBNotifications.h"
#include "NetHostInternalFileUser.h"
#include "NetHostSession.h"
#include "OpenSSL.h"
#include "RCConnection.h"
#include "RCNetworkStack.h"
#include "support/MemoryReserve.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/DBRemoteLocks.h"
#include "vaultine/remote/DBRemoteQueryProgram.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/HostedContainers.h"
#include "vaultine/remote/RCCommitRecords.h"
#include "vaultine/remote/RCCompareModCounts.h"
#include "vaultine/remote/RCConnectToServer.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCContainerRequests.h"
#include "vaultine/remote/RCDownload.h"
#include "vaultine/remote/RCDownloadFromTemp.h"
#include "vaultine/remote/RCFormerRows.h"
#include "vaultine/remote/RCGetFileList.h"
#include "vaultine/remote/RCHostTimeStamp.h"
#include "vaultine/remote/RCLogin.h"
#include "vaultine/remote/RCODBC.h"
#include "vaultine/remote/RCOpen.h"
#include "vaultine/remote/RCSchemaCalls.h"
#include "vaultine/remote/RCUpload.h"
#include "vaultine/remote/Sharing.h"

namespace Velmar {

namespace {

// What a host says. The copy of a file follows what changes there, for all sessions; the rest is for one of them.
void TakeFromHost(RCConnection& host, std::int32_t code, unsigned char const* bytes, std::uint16_t length) {
  constexpr std::uint32_t kType = 0xFF;
  if ((static_cast<std::uint32_t>(code) & kType) < DBNotifications::kFirstMessage)
    return DBHostedFile::Follow(host, code, bytes, length);
  DBMesg message(std::max<std::uint32_t>(length, 800));
  if (message.SetAndUnmarshall(&host, bytes, length)) DBNotifications::LocalSendMesg(message);
}

}  // namespace

void InstallHosts() {
  RCNetworkStack& network = RCNetworkStack::Get();
  network.Register<RCConnectToServer>(75, "ConnectToServer");
  network.Register<RCGetFileList>(77, "GetFileList");
  network.Register<RCOpen>(78, "Open File");
  network.Register<RCLogin>(80, "Login");
  network.Register<RCLogout>(81, "Logout");
  network.Register<RCHostTimeStamp>(82, "HostTimeStamp");
  network.Register<RCGetFileSize>(83, "GetFileSize");
  network.Register<RCGetCalcGuestCount>(84, "GetGuestCount");
  network.Register<RCUploadToHost>(13, "RCUploadToHost");
  network.Register<RCUploadListToHostTempLocation>(14, "RCUploadListToHostTempLocation");
  network.Register<RCDownloadFromHost>(15, "RCDownloadFromHost");
  network.Register<RCCommitRecords>(70, "Host Commit");
  network.Register<RCCreateRecord>(71, "Host Create Record");
  network.Register<RCHostSerialize>(72, "Host Get Serial");
  network.Register<RCUpdateTable>(73, "Host Update Table");
  network.Register<RCBuildIndex>(85, "Build Index");
  network.Register<DBRemoteQueryProgram>(86, "Query Program");
  network.Register<RCAdjustReferenceCount>(87, "Adjust Reference Count");
  network.Register<RCUploadBinaryData>(88, "Upload Binary Data");
  network.Register<RCCompareModCounts>(89, "Compare Mod Counts");
  network.Register<RCDownloadWithLock>(90, "Download With Lock");
  network.Register<RCUploadWithLock>(91, "Upload With Lock");
  network.Register<RCDownloadList>(92, "Download List");
  network.Register<RCDownloadFromTemp>(93, "Download From Temp File");
  network.Register<RCDownloadFile>(95, "Download File");
  network.Register<RCDownloadThumbnail>(96, "Download Thumbnail");
  network.Register<RCVerifyContainer>(97, "Verify Container");
  network.Register<RCGetContainerURL>(98, "Get Container URL");
  network.Register<RCTransferContainer>(99, "Transfer Container");
  network.Register<RCFormerRows>(100, "Former Rows");
  InstallRemoteLocks();
  QNODBC::InstallODBCHosts();
  // The application adds its own class for it.
  network.RegisterTransactionNameOnly(30, "Perform Script on Server");
  static auto& rules = *new HostRules;
  static auto& sharing = *new Sharing;
  static auto& containers = *new HostedContainers;
  network.SetCallRules(&rules);
  DBSharing::Install(&sharing);
  DBHostContainers::Install(&containers);
  RCConnection::SetBackChannelCallback(&TakeFromHost);
  DBHostedFile::Install();
  // An application that has its own check may refuse hosts that this one accepts.
  if (!OpenSSL::GetCertVerificationCallback())
    OpenSSL::RegCertVerificationCallback(&DBSession::CertificateVerificationCallback);
}

void TickHosts() {
  MemoryReserve const reserve;  // the background thread has nobody to tell
  DBHostedFile::FollowConnections();
  RCNetworkStack::Get().GetConnectionList().TickleAConnection();
  std::shared_ptr<NetHostSession> const host = DBSession::GetNetHostSession(false);
  if (!host) return;
  host->ProcessNotifications();
  for (GuestIndex::File const& file : host->GetIndex().GetFiles()) {
    for (GuestIndex::Guest const& guest : host->GetIndex().GetGuests(file->GetSerialNumber())) {
      guest->GetContainers().EndIdleReading();
      guest->EndShortLocks();
    }
    GuestContainers::SweepFormer(*file);
  }
}

}  // namespace Velmar
