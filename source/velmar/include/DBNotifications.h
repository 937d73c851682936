#pragma once

#include <atomic>
#include <cstdint>

#include "HBKey.h"
#include "support/Locks.h"
#include "vaultine/frame/DBMesg.h"

namespace Velmar {

class DBFileUser;
class DBSession;

// What a session is to learn of the changes of others. Any thread sends; the session's own thread works it
// off.
class VELMAR_EXPORT DBNotifications {
public:
  // The lowest byte of an attention code.
  enum Type : std::uint32_t {
    kRecord = 1,
    kCatalogMember = 2,
    kAllCatalogs = 3,
    kTableData = 5,
    kFieldValue = 6,
    kLayout = 7,
    kFirstMessage = 16,  // up to kLastMessage: somebody asks to close, or a file has lost its host
    kFirstDisconnection = 96,
    kLastMessage = 112,
  };
  enum Flag : std::uint32_t {
    kCreated = 0x100,
    kChanged = 0x200,
    kDeleted = 0x400,
    kHostFileId = 0x800,
    kLocal = 0x1000
  };
  enum Lists : std::uint16_t { kSchema = 1, kCatalogs = 2, kMessages = 4, kAll = 7 };
  // Of one session: true when its application has taken the notification for itself. It is called on the thread of whoever has changed
  // something, while other sessions wait, and may only take note of it. What it throws ends there.
  using InsertCallback = bool (*)(DBNotifications&, DBMesg&);

  explicit DBNotifications(DBSession& session);
  DBNotifications(DBNotifications const&) = delete;
  DBNotifications& operator=(DBNotifications const&) = delete;

  DBSession& GetSession() const noexcept { return mSession; }
  DBMesgAddr const& Address() const noexcept { return mAddress; }
  void SetInsertCallback(InsertCallback callback) noexcept { mInsertCallback = callback; }
  InsertCallback GetInsertCallback() const noexcept { return mInsertCallback; }

  void InsertMesg(DBMesg& message);
  // Without waiting, a list that another thread works off is left out.
  void ProcessNotifications(std::uint16_t lists, bool wait);
  std::uint32_t CountMessages() const;

  static void SendMesg(DBMesg& message, bool take);
  static void SendMesg(DBFileUser const& fileUser, HBAbstractKey const& key, std::uint32_t code);
  static void LocalSendMesg(DBMesg& message);
  // How notifications of records go out: through the notify thread once it runs, and at once without it.
  using Forwarder = void (*)(DBMesg const& message);
  using PendingCount = std::uint32_t (*)();
  static void SetForwarder(Forwarder forwarder, PendingCount pending = nullptr) noexcept {
    sForwarder = forwarder;
    sPendingCount = pending;
  }

private:
  struct List {
    DBMesgList messages;
    std::atomic<std::uint32_t> count{0};  // that have come since it was worked off
    SharingLock lock;                     // held by who works it off
  };
  static void Add(List& list, DBMesg const& message);
  bool AddRecordNotification(DBMesg const& message);
  void ProcessMessages();
  bool Deliver(DBMesg& message);
  static bool Dispatch(DBSession* session, DBMesg& message);

  DBSession& mSession;
  DBMesgAddr const mAddress;
  List mSchema;
  List mCatalogs;
  List mMessages;
  std::atomic<InsertCallback> mInsertCallback{nullptr};

  static inline std::atomic<Forwarder> sForwarder{nullptr};
  static inline std::atomic<PendingCount> sPendingCount{nullptr};
};

}  // namespace Velmar
