#pragma once

#include <cstdint>
#include <memory>

#include "HBKey.h"
#include "support/MsgQ.h"
#include "support/Path.h"

namespace Velmar {

class HBFile;

// Tells an observer outside the engine what happened: a finding of a verification, a login, a file closed by
// force. The message code is the event; the fields that it has no use for are 0 or empty.
class VELMAR_EXPORT EngineEventMsg : public Msg {
public:
  explicit EngineEventMsg(std::int32_t event, unistring const& accountName = {},
                          unistring const& oauthGroupName = {})
      : Msg(event), mAccountName(accountName), mOAuthGroupName(oauthGroupName) {}

  std::uint32_t GetConnectionId() const noexcept { return mConnectionId; }
  void SetConnectionId(std::uint32_t id) noexcept { mConnectionId = id; }
  std::uint32_t GetSessionId() const noexcept { return mSessionId; }
  void SetSessionId(std::uint32_t id) noexcept { mSessionId = id; }
  std::uint32_t GetFileSerialNumber() const noexcept { return mFileSerialNumber; }
  void SetFileSerialNumber(std::uint32_t number) noexcept { mFileSerialNumber = number; }
  std::uint32_t GetParamOne() const noexcept { return mParamOne; }
  void SetParamOne(std::uint32_t value) noexcept { mParamOne = value; }
  std::uint32_t GetParamTwo() const noexcept { return mParamTwo; }
  void SetParamTwo(std::uint32_t value) noexcept { mParamTwo = value; }
  std::uint32_t GetParamThree() const noexcept { return mParamThree; }
  void SetParamThree(std::uint32_t value) noexcept { mParamThree = value; }
  unistring const& GetAccountName() const noexcept { return mAccountName; }
  void SetAccountName(unistring const& name) { mAccountName = name; }
  unistring const& GetSessionName() const noexcept { return mSessionName; }
  void SetSessionName(unistring const& name) { mSessionName = name; }
  unistring const& GetOAuthGroupName() const noexcept { return mOAuthGroupName; }
  void SetOAuthGroupName(unistring const& name) { mOAuthGroupName = name; }
  unistring const& GetPrivilegeExtension() const noexcept { return mPrivilegeExtension; }
  void SetPrivilegeExtension(unistring const& extension) { mPrivilegeExtension = extension; }
  unistring const& GetPrivilegeSetName() const noexcept { return mPrivilegeSetName; }
  void SetPrivilegeSetName(unistring const& name) { mPrivilegeSetName = name; }
  unistring const& GetFileName() const noexcept { return mFileName; }
  void SetFileName(unistring const& name) { mFileName = name; }
  UniversalPath const& GetPath() const noexcept { return mPath; }
  void SetPath(UniversalPath const& path) { mPath = path; }

private:
  std::uint32_t mConnectionId = 0;
  std::uint32_t mSessionId = 0;
  std::uint32_t mFileSerialNumber = 0;
  std::uint32_t mParamOne = 0;
  std::uint32_t mParamTwo = 0;
  std::uint32_t mParamThree = 0;
  unistring mAccountName;
  unistring mSessionName;
  unistring mOAuthGroupName;
  unistring mPrivilegeExtension;
  unistring mPrivilegeSetName;
  unistring mFileName;
  UniversalPath mPath;
};

class VELMAR_EXPORT EngineEventKeyMsg : public EngineEventMsg {
public:
  explicit EngineEventKeyMsg(std::int32_t event, unistring const& accountName = {})
      : EngineEventMsg(event, accountName), mParamKey(KNull) {}
  HBKey<255> const& GetParamKey() const noexcept { return mParamKey; }
  void SetParamKey(HBAbstractKey const& key) noexcept { mParamKey = key; }

private:
  HBKey<255> mParamKey;
};

// Sends events to the queue that the application registered. Never waits and never fails: without a queue no
// event is even built.
class VELMAR_EXPORT EngineEventSender {
public:
  static void SetEngineEventQ(std::weak_ptr<MsgQ> queue);  // while the storage engine exists
  static std::shared_ptr<MsgQ> GetEngineEventQ();
  static void Accept(bool accept);  // the storage engine's, when it comes and goes

  static void Send(std::int32_t event, std::uint32_t connectionId);
  static void Send(std::int32_t event, std::uint32_t one, std::uint32_t two, std::uint32_t three);
  static void Send(std::int32_t event, HBFile const& file, std::uint32_t one, std::uint32_t two,
                   std::uint32_t three);
  static void Send(std::int32_t event, HBFile const& file, HBAbstractKey const& key, std::uint32_t one,
                   std::uint32_t two, std::uint32_t three);
  static void Send(std::int32_t event, UniversalPath const& path, std::uint32_t one, std::uint32_t two);

private:
  friend class DamagedFileLogThread;
  // For who keeps a log of one file: what the application doesn't take of its events, until the queue is taken back by null.
  static void SetLogQ(HBFile const& file, std::shared_ptr<MsgQ> queue);
};

}  // namespace Velmar
