#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <vector>

#include "RCNetAddress.h"
#include "RCTransaction.h"
#include "support/Certificate.h"
#include "support/Digest.h"
#include "support/FixPt.h"
#include "support/Locale.h"
#include "support/LockableList.h"
#include "support/MsgQ.h"
#include "support/Stats.h"

class OctetSeq;         // the ORB's bytes
class _objref_RCJKD12;  // and its name of an object

namespace omni {
class giopStrand;
}

namespace Velmar {

class HBPosition;
class RCNetworkStack;
enum class ORBFailure : int;
struct RCCall;
class RCTransport;
class Semaphore;

// What a connection, or one session of it, has moved since the last look.
struct RCStatsItem {
  enum Counter : int { kReceived, kSent, kCompleted, kInProgress, kElapsed, kSlept, kWaited, kCounters };
  std::uint32_t connectionId = 0;
  std::uint32_t sessionId = 0;  // 0: the connection's own
  StatsItem<kCounters> counts;  // bytes, calls and microseconds
};

// The lines on which somebody waits for answers. The ORB opens new ones as it needs them.
class RCLines {
public:
  RCLines() = default;
  ~RCLines();
  RCLines(RCLines const&) = delete;
  RCLines& operator=(RCLines const&) = delete;
  // No line is opened without encryption from now on, nor to another host than this one.
  void Encrypt(unistring const& host) {
    mHost = host;
    mIsEncrypted = true;
  }
  bool IsEncrypted() const noexcept { return mIsEncrypted; }
  unistring const& GetHost() const noexcept { return mHost; }
  void Cut();  // also those that come later
  bool IsCut() const noexcept { return mIsCut; }
  // Whether the last one that was in use, by either side, has ended: its peer is gone, or had let go of it.
  void KeepLast() noexcept { mKeepsLast = true; }
  void NoteUse(omni::giopStrand* line);
  bool HasEnded();
  // Whether anything has come through it since the last question. A message may be on its way for minutes, and others behind it.
  bool HasMoved();
  void LetGoOfIdle();  // before the ORB closes it
  // For who only tries to connect: once cut, lines that others have opened stay as they are.
  void SpareOthers() noexcept { mSparesOthers = true; }

private:
  friend class RCTransport;
  bool HasLastEnded() const noexcept;  // under the mutex
  std::mutex mMutex;
  std::vector<RCTransport*> mInUse;
  bool mKeepsLast = false;
  omni::giopStrand* mLast = nullptr;
  std::uint64_t mReceived = 0;  // by the last one, when somebody asked; 0: nobody has
  std::uint64_t mDelivered = 0;
  std::atomic<bool> mIsCut{false};
  bool mSparesOthers = false;
  bool mIsEncrypted = false;
  unistring mHost;
};

// A link to another process: on a guest to its host, which it got by a bind call; on a host the record of a guest. Both ends
// know it by the id that the host gave it. It lives while somebody counts on it, and a minute longer (RCConnectionPtr counts).
// Any thread may call all of it.
class VELMAR_EXPORT RCConnection {
public:
  enum ConnectionType : int { kNone = 0, kPlain = 1, kEncrypted = 2, kVerified = 3 };
  using ProtocolEnum = std::uint8_t;

  // A message for the peer, as its code and its data.
  class VELMAR_EXPORT BackChannelMsg : public Msg {
  public:
    BackChannelMsg(int code, std::unique_ptr<unsigned char[]> data, std::uint16_t length)
        : Msg(code), mData(std::move(data)), mLength(length) {}
    unsigned char const* GetDataPtr() const noexcept { return mData.get(); }
    std::uint16_t GetDataLength() const noexcept { return mLength; }
    void AppendToOctetSeq(OctetSeq& block) const;

  private:
    std::unique_ptr<unsigned char[]> mData;
    std::uint16_t mLength;
  };

  RCConnection(std::uint32_t id, CRC const& key);
  ~RCConnection();
  RCConnection(RCConnection const&) = delete;
  RCConnection& operator=(RCConnection const&) = delete;

  std::uint32_t GetConnectionId() const noexcept { return mId; }
  CRC const& GetConnectionKey() const noexcept { return mKey; }       // covers secrets
  bool GotFromBindCall() const noexcept { return mGotFromBindCall; }  // the peer is a host
  bool IsConnected() const noexcept { return mConnectedIn.load(std::memory_order_acquire) == sProcess; }
  bool IsReconnecting() const noexcept { return mIsReconnecting; }
  void SetReconnecting(bool reconnecting) noexcept { mIsReconnecting = reconnecting; }
  // Ends it for all, also those who wait for an answer: they get 20603 at once. The peer is told.
  void Disconnect();
  // Without a word to the peer: he may stand still, and who is tired of waiting is not to wait for him.
  void GiveUp() { static_cast<void>(InternalDisconnect(false)); }
  // In a forked process, which leaves all that there are to its parent: here they have ended.
  static void NoteFork() noexcept {
    ++sProcess;
    sCalling = 0;
  }

  // For what its later lines need, too, until it ends: each has a handshake of its own.
  void KeepWhileConnected(std::shared_ptr<void const> object);

  std::int32_t IncrementReferenceCount() noexcept { return ++mReferenceCount; }
  std::int32_t DecrementReferenceCount();
  std::int32_t GetReferenceCount() const noexcept { return mReferenceCount; }

  // --- The peer, by his own words ------------------------------------------------------------------------------------
  struct Peer {
    unistring name;
    unistring version;
    unistring macAddress;
    unistring persistentId;  // of his installation
    unistring webServices;
    unistring standbyAddress;
    std::uint8_t applicationType = 100;
    std::uint8_t executableType = 15;
    ProtocolEnum protocol = 0;
    Locale::Type language{};
  };
  RCNetAddress const& GetRequestedAddress() const noexcept { return mRequestedAddress; }
  RCNetAddress const& GetRemoteAddress() const noexcept { return mRemoteAddress; }
  RCNetAddress const& GetResolvedAddress() const noexcept { return mResolvedAddress; }
  Certificate const& GetRemoteIdentity() const noexcept {
    return mRemoteIdentity;
  }  // empty for plain connections
  unistring const& GetRemoteName() const noexcept { return mPeer.name; }
  unistring const& GetRemoteVersionString() const noexcept { return mPeer.version; }
  int GetRemoteApplicationType() const noexcept { return mPeer.applicationType; }
  int GetRemoteExecutableType() const noexcept { return mPeer.executableType; }
  ProtocolEnum GetRemoteProtocolVersion() const noexcept { return mPeer.protocol; }
  unistring const& GetRemotePersistentID() const noexcept { return mPeer.persistentId; }
  unistring const& GetRemoteMACAddress() const noexcept { return mPeer.macAddress; }
  Locale::Type GetRemoteSystemLanguage() const noexcept { return mPeer.language; }
  unistring GetStandbyAddress() const;
  void SetStandbyAddress(unistring const& address);
  static bool IsAppMultiSession(int type) noexcept { return type >= 3 && type != 5; }
  bool IsRemoteMultiSession() const noexcept { return IsAppMultiSession(mPeer.applicationType); }
  bool IsServerConcurrent() const noexcept { return mPeer.applicationType == 3; }
  ConnectionType GetConnectionType() const;
  unistring GetConnectionAttributes() const;  // whose certificate it is, for people
  unsigned GetCloudVersion() const;           // 0: no cloud host
  bool IsEncrypted() const noexcept { return mLines.IsEncrypted(); }
  // The same for all connections that have proved to lead to one host, by whichever way.
  std::uint64_t GetHostNumber() const noexcept { return mHostNumber; }
  // How the ORB names the peer's object. That of a guest is the same for all connections of his process, and no other process has it but
  // one of a former release.
  std::string const& GetPeerObject() const noexcept { return mPeerObject; }

  // --- Web services: what an application tells its peers of its own, and they of theirs --------------------------------
  using WebServicesSettings = void (*)(int& port, bool& ssl, int& clientPort, bool& clientSSL,
                                       unistring& providers);
  static WebServicesSettings GetWebServicesSettingsCallback() noexcept { return sWebServicesSettings; }
  static void SetWebServicesSettingsCallback(WebServicesSettings callback) noexcept {
    sWebServicesSettings = callback;
  }
  static unistring GetWebServicesSettings();
  static bool ParseWebServicesSettings(unistring const& text, int& port, bool& ssl, unistring const& portKey,
                                       unistring const& sslKey);
  bool GetRemoteWebServiceSettings(int& port, bool& ssl) const;
  bool GetRemoteClientWebServiceSettings(int& port, bool& ssl) const;
  bool GetRemoteWebAuthProviderList(std::vector<int>& providers) const;

  // --- What a host has to say without being asked ----------------------------------------------------------------------
  // It travels with the next answer; to a guest who asks nothing it is pushed within a second.
  void AddBackChannelMsg(BackChannelMsg* message) { mBackChannel.PostMsg(message); }  // takes it over
  bool HasBackChannelMsgs() { return mBackChannel.Count() > 0; }
  Error PushBackChannelMsgs(bool force);  // 8: not now
  // Who gets what the peer says, on the thread that it came by.
  using BackChannelCallback = void (*)(RCConnection& connection, std::int32_t code, unsigned char const* data,
                                       std::uint16_t length);
  static BackChannelCallback GetBackChannelCallback() noexcept { return sBackChannelCallback; }
  static void SetBackChannelCallback(BackChannelCallback callback) noexcept {
    sBackChannelCallback = callback;
  }
  std::uint8_t GetHostCPUUsage() const noexcept { return mPeerCPUUsage; }  // percent

  // What it says of its files has numbers. The threads of a guest hear it side by side, and one may have an answer before another
  // has followed what was said earlier: whoever needs that waits for its number.
  std::uint32_t NumberNews() noexcept { return ++mNewsTold; }  // at the host, from 1 on
  std::uint32_t CountNews() const noexcept { return mNewsTold; }
  void NoteFollowed(std::uint32_t number);  // at the guest
  bool HasFollowed(std::uint32_t last) const noexcept {
    return static_cast<std::int32_t>(last - mNewsFollowed.load()) <= 0;
  }
  bool WaitUntilFollowed(std::uint32_t last, std::uint32_t milliseconds);

  // --- Storage positions that a host keeps for a guest between two calls -------------------------------------------------
  // They have numbers. One that is given back stays until the calls that use it have ended.
  std::uint64_t StorePositionAllocation(std::shared_ptr<HBPosition> position);  // 0 for none
  std::shared_ptr<HBPosition> GetStoredPosition(std::uint64_t number);  // null: never lent, or given back
  void FreePositionAllocation(std::uint64_t number);
  bool FreeIdlestPosition();  // that nobody has asked for the longest. False: there is none
  // Bytes of the disk that such things take.
  std::shared_ptr<std::atomic<std::uint64_t>> const& GetTakenRoom() const noexcept { return mTakenRoom; }

  // --- Calls -------------------------------------------------------------------------------------------------------------
  std::uint64_t GetNextSessionZeroRCTransactionID() noexcept { return ++mSessionZeroTransactions; }
  // A new call of the class that is registered for the opcode, to be sent; null without one.
  std::unique_ptr<RCTransaction> TransactionFactory(signed char opcode, std::uint32_t size);
  std::uint32_t GetTransactionCount(std::uint32_t sessionId) const;  // that are being performed here
  bool HasTransactions() const;
  void DumpTransactionList() const;
  std::uint32_t GetLastHeardFrom() const noexcept { return mLastHeardFrom; }  // a Tick's value
  void SetLastHeardFromToNow() noexcept { mLastHeardFrom = Tick::CurrentmSec(); }
  std::uint32_t GetSilence() const noexcept { return Tick(mLastHeardFrom).DiffCurrentmSecs(); }
  void CheckIfSilent();  // whether he lives, when he has said nothing for a moment
  bool HasCalled() const noexcept { return mHasCalled; }  // a guest, at least once
  bool SendingThreadsAvailable() const;
  void AddSemaphoreToNotify(Semaphore* semaphore) { mSemaphores.AtomicAddItem(semaphore); }
  void RemoveSemaphoreToNotify(Semaphore* semaphore) { mSemaphores.AtomicRemoveItem(semaphore); }
  void NotifySemaphores();

  // --- Statistics ----------------------------------------------------------------------------------------------------------
  void SetStatsGathering(bool on);
  bool GetStatsGathering() const noexcept { return mGathersStats; }
  MicroTick GetLastStatisticsTick() const noexcept { return mLastStatistics; }
  void GetAndResetStatsInfo(std::vector<RCStatsItem>& items, bool reset);
  void RecordStat(int counter, std::uint64_t amount) noexcept { mTotals.Add(counter, amount); }

  // --- Kept here for the calls that use them -----------------------------------------------------------------------------
  FixPt GetLastLocalTimestamp() const;
  void SetLastLocalTimestamp(FixPt const& time);
  FixPt GetLastTimestampDelta() const;
  void SetLastTimestampDelta(FixPt const& delta);
  std::atomic<bool> isConnectedToServer{false};  // a connect-to-server call has succeeded
  std::atomic<bool> keepsSessions{false};        // its sessions outlive their last file
  std::atomic<bool> hasComeBack{false};          // to a file, perhaps with something to save

private:
  friend class RCConnectionList;
  friend class RCNetworkStack;
  friend class RCTransaction;
  friend class RCTransport;
  friend class RPO_i;
  struct Remote;  // the peer's object

  // Signals when the peer has heard it; may be null. Calls that are on their way end at once, or soon by themselves.
  std::shared_ptr<Semaphore> InternalDisconnect(bool callPeer, bool endsCalls = true);
  void EndLateCalls();
  std::shared_ptr<Semaphore> SayFarewell(std::shared_ptr<Remote> remote) const;
  Error HandleTimeout();
  Error Perform(RCCall& call);
  Error Notify(OctetSeq const& block, std::uint32_t patience);
  Error SendPush(std::unique_ptr<unsigned char[]> bytes, std::uint32_t length);
  void SetPeerObject(_objref_RCJKD12* object, RCNetworkStack const& stack);
  std::shared_ptr<Semaphore> Check();  // whether a guest lives; signals when that is known
  void CheckOnce();                    // unless somebody does
  Error Lose(ORBFailure failure);
  char const* GetMark() const noexcept { return mMark.c_str(); }
  // No call is made with the last: a guest shows it to a host who may be the one that he knows, or any other.
  enum class Caller : unsigned char { kGuest, kHost, kNobody };
  static std::string MakeMark(CRC const& key, Caller caller);  // known to both ends alone, as the key is
  std::shared_ptr<Remote> GetRemote() const;
  std::unique_ptr<OctetSeq> PackBackChannel();
  int ProcessBackChannel(OctetSeq const& block);

  void AddTransaction(RCTransaction& call);
  std::uint64_t RemoveTransaction(RCTransaction& call);
  void IncrementTransactionCount(std::uint32_t sessionId);
  void DecrementTransactionCount(std::uint32_t sessionId);
  void CountCallsInProgress();
  using Recorder = StatsRecorder<RCStatsItem::kCounters>;
  Recorder& GetStatsRecorder(std::uint32_t sessionId, bool create);

  std::uint32_t const mId;
  CRC const mKey;
  bool mGotFromBindCall = false;
  static inline std::atomic<std::uint32_t> sProcess{1};  // forked ones count on
  static inline std::atomic<std::uint32_t> sCalling{0};  // threads that wait for a peer, or come back
  std::atomic<std::uint32_t> mConnectedIn{0};            // the process; 0 when it has ended
  std::atomic<std::uint32_t> mLeftCallsIn{0};  // the process, where calls were left to end by themselves,
  std::atomic<std::uint32_t> mLeftCallsAt{0};  // and when
  std::atomic<bool> mIsReconnecting{false};
  std::atomic<bool> mIsTickled{false};  // somebody asks it whether it lives
  std::atomic<bool> mIsChecked{false};  // as one who may have been replaced
  std::atomic<bool> mHasCalled{false};
  std::atomic<std::uint32_t> mLastHeardFrom;
  std::atomic<bool> mIsAsked{false};  // whether he lives
  std::atomic<std::uint8_t> mPeerCPUUsage{0};
  std::atomic<std::uint64_t> mSessionZeroTransactions{0};
  std::shared_ptr<std::atomic<std::uint64_t>> const mTakenRoom =
      std::make_shared<std::atomic<std::uint64_t>>(0);

  // Set before anybody else knows the connection.
  Peer mPeer;
  RCNetAddress mRequestedAddress;
  RCNetAddress mRemoteAddress;
  RCNetAddress mResolvedAddress;
  Certificate mRemoteIdentity;
  std::uint64_t mHostNumber = ++sLastHost;
  std::string mPeerObject;
  std::string mMark;       // sent with each call; see RPO_i
  std::string mPeersMark;  // comes with each of his; empty for an older peer, who has none

  mutable std::mutex mMutex;  // guards what follows
  std::shared_ptr<Remote> mRemote;
  FixPt mLastLocalTimestamp;
  FixPt mLastTimestampDelta;
  using Positions = std::list<std::pair<std::uint64_t, std::shared_ptr<HBPosition>>>;
  Positions::iterator FindPosition(std::uint64_t number);
  Positions mPositions;  // with their numbers; the last one was asked for last
  std::vector<std::shared_ptr<void const>> mKept;
  std::uint64_t mLastPosition = 0;

  std::mutex mReferencesMutex;  // held while the last reference goes
  std::atomic<std::int32_t> mReferenceCount{0};
  bool mIsListed = false;  // else it goes with its last reference
  Tick mUnusedSince = Tick::CurrentTick();

  RCLines mLines;
  std::atomic<std::uint32_t> mSendsInProgress{0};
  LockableList<Semaphore*> mSemaphores;  // of those who wait for an answer
  MsgQ mBackChannel;

  mutable std::mutex mCallsMutex;  // guards the two below
  std::set<RCTransaction*> mCalls;
  std::unordered_map<std::uint32_t, std::uint32_t> mCallCounts;  // by session

  std::atomic<bool> mGathersStats{false};
  std::atomic<MicroTick> mLastStatistics{};
  std::mutex mStatsMutex;  // taken after that of the calls
  std::unordered_map<std::uint32_t, std::unique_ptr<Recorder>> mSessionStats;
  Recorder mTotals;

  std::atomic<std::uint32_t> mNewsTold{0};
  std::atomic<std::uint32_t> mNewsFollowed{0};  // all up to this one
  std::set<std::uint32_t> mNewsAhead;           // and these behind it
  std::mutex mNewsMutex;
  std::condition_variable mNewsChanged;

  static inline std::atomic<std::uint64_t> sLastHost{0};
  static inline std::atomic<WebServicesSettings> sWebServicesSettings{nullptr};
  static inline std::atomic<BackChannelCallback> sBackChannelCallback{nullptr};
};

}  // namespace Velmar
