#pragma once

#include <atomic>
#include <compare>
#include <map>
#include <memory>
#include <vector>

#include "DBAuthenticationInfo.h"
#include "DBError.h"
#include "DBFileThumbnails.h"
#include "RCConnection.h"
#include "RCNetAddress.h"
#include "support/Certificate.h"
#include "support/Path.h"

namespace Velmar {

// A file that a host shares. DBSession::OpenFileUser opens it by its path.
class VELMAR_EXPORT RCFileListItem {
public:
  explicit RCFileListItem(UniversalPath path) : mPath(std::move(path)) {}
  UniversalPath const& GetPath() const noexcept { return mPath; }
  // Where its host's web server shows a picture of it, and a text that changes with the picture. False: it has none.
  bool GetDocumentThumbnailRef(DBFileThumbnails::ThumbnailSize size, unistring& url, unistring& id) const;
  void SetDocumentThumbnailRef(DBFileThumbnails::ThumbnailSize size, DBFileThumbnailInfo const& thumbnail) {
    mThumbnails[size] = thumbnail;
  }
  friend bool operator<(RCFileListItem const& a, RCFileListItem const& b) noexcept {
    return a.mPath < b.mPath;
  }

private:
  UniversalPath mPath;
  std::map<DBFileThumbnails::ThumbnailSize, DBFileThumbnailInfo> mThumbnails;
};

// In the order of their names.
class VELMAR_EXPORT RCFileList : public std::vector<RCFileListItem> {
public:
  std::vector<UniversalPath> GetPaths() const;
};

// What DBSession::GetRemoteFileList asks of a host, and what it is told.
struct VELMAR_EXPORT RCFileListResults {
  // Asked for credentials, where a host wants to know who is there; an identity service may ask several times. False: by now
  // there are none.
  class Authenticator {
  public:
    virtual ~Authenticator() = default;
    virtual bool GetCredentials(DBAuthenticationInfo& credentials, bool isNextStep) = 0;
  };
  enum State : std::int32_t { kFinished = 0, kRunning = 2 };  // others: it was cancelled

  RCNetAddress address;
  unistring keyword;  // of the extended privilege that a file must have for somebody; empty for all files
  DBAuthenticationInfo credentials;
  std::shared_ptr<Authenticator> authenticator;
  bool showsHidden = false;  // also files that are not to be listed
  bool plainAllowed = true;  // connections that are not encrypted
  // What is wrong with its certificate, and is accepted as long as this connection lasts. It is for the one below, when there is one, and
  // 0 again when the host shows another.
  int permittedError = 0;

  RCFileList files;
  unistring hostName;
  RCConnection::ConnectionType connectionType = RCConnection::kNone;
  Certificate certificate;  // also one that was refused
  unsigned cloudVersion = 0;
  DBError error;  // -1 while it is asked
  std::atomic<std::int32_t> state{kFinished};
  Tick start;
};

}  // namespace Velmar
