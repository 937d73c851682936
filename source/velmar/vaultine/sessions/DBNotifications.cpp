#include "DBNotifications.h"

#include <set>

#include "DBFieldCatalog.h"
#include "DBFieldSpec.h"
#include "DBSession.h"
#include "DBTableProxy.h"
#include "support/Application.h"
#include "vaultine/locks/DBLockSessions.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kTypeMask = 0xFF;

HBKey<255> Part(HBKey<255> const& key, int number) {
  HBKey<255> part;
  key.Extract(part, number);
  return part;
}

// The key ends with the record's number and the field's.
void NotifyValue(DBTableProxy& proxy, HBKey<255> const& key) {
  constexpr std::uint32_t kOwnChange = 4102;  // a value that a job has found
  int const count = key.SubKeyCount();
  if (count < 3) return;
  HBSerialKey<9> const row(Part(key, count - 1));
  DBFieldSpec field;
  field.Set(Part(key, count));
  field.SetTableKey(proxy.GetTableKey());
  proxy.NotifyDataChange(kOwnChange, &row, &field);
}

// Whether tables, fields or what they rest on changed; the others are told after these.
bool IsSchemaKey(HBKey<255> const& key) {
  HBKey<255> second;
  if (key.SubKeyCount() >= 2) key.Extract(second, 2);
  return key.Contains(KCatalog) || key.Contains(KFileReferences) || key.Contains(KPrivileges) ||
         (IsBaseTableKey(key) && second == KCatalog);
}

}  // namespace

DBNotifications::DBNotifications(DBSession& session)
    : mSession(session), mAddress(session.GetSessionID(), nullptr) {}

// --- Sending -----------------------------------------------------------------------------------------------

void DBNotifications::SendMesg(DBMesg& message, bool take) {
  if (RCConnection* const connection = message.SendTo().GetConnection()) {
    DBMesg copy(0);
    if (!take) copy = message;
    DBMesg& sent = take ? message : copy;
    sent.Marshall();
    std::unique_ptr<unsigned char[]> bytes;
    std::uint32_t const code = sent.AttnCode();
    std::uint32_t const size = sent.TakeData(bytes);
    RCConnectionAccess::Get().Tell(*connection, code, std::move(bytes), size);
    return;
  }
  Forwarder const forwarder = sForwarder;
  if (forwarder && (message.AttnCode() & kTypeMask) == kRecord) {
    forwarder(message);
  } else {
    LocalSendMesg(message);
  }
}

void DBNotifications::SendMesg(DBFileUser const& fileUser, HBAbstractKey const& key, std::uint32_t code) {
  DBMesg message(std::max<std::uint32_t>(DBMesg::kUsualCapacity, DBMesg::kHeaderSize + 16 + key.Length()));
  message.AttnCode() = code;
  message.Push(fileUser.GetSerialNumber());
  message.Push(key);
  message.SendTo().Set(fileUser.GetSessionID(), nullptr);
  SendMesg(message, true);
}

void DBNotifications::LocalSendMesg(DBMesg& message) {
  message.Marshall();
  if (message.SendTo().GetConnection()) return;
  DBSession::VisitSession(message.SendTo().GetSessionId(),
                          [&](DBSession& session) { session.GetNotificationQueue().InsertMesg(message); });
}

// --- Receiving ---------------------------------------------------------------------------------------------

void DBNotifications::InsertMesg(DBMesg& message) {
  // With this process's own numbers a host could close files that are none of his.
  RCConnection const* const from = message.ReplyTo().GetConnection();
  if (std::int32_t const file = message.GetFileId();
      from && file != 0 && !(message.AttnCode() & kHostFileId)) {
    bool isOfHost = false;
    mSession.VisitFileUser(file, [&](DBFileUser const& fileUser) {
      isOfHost = fileUser.GetMainFile() && fileUser.GetMainFile()->GetConnection() == from;
    });
    if (!isOfHost) return;
  }
  if (message.AttnCode() & kHostFileId) {
    // Those of this process have one number for all. Nobody may take another file for the one that is meant.
    std::int32_t const file = message.GetFileId();
    if (RCConnection const* const host = message.ReplyTo().GetConnection(); host && file != 0) {
      // Nobody holds a file user here: the last one who does closes the file, and others wait for this thread.
      std::int32_t const own = mSession.GetSerialFromHostID(file, host);
      if (own == 0) return;
      message.SetFileId(own);
    } else if (file != 0 && !mSession.VisitFileUser(file, [](auto&) {})) {
      return;
    }
    message.AttnCode() &= ~std::uint32_t{kHostFileId};
  }
  std::uint32_t const type = message.AttnCode() & kTypeMask;
  if (type == kRecord) {
    AddRecordNotification(message);
    return;
  }
  // Who tells of a change may still have the lock for it.
  if (InsertCallback const callback = mInsertCallback;
      callback && AskApplication([&] { return callback(*this, message); }))
    return;
  HBKey<255> key;
  bool const hasKey = message.GetMesgKey(key);
  List* list = &mSchema;
  if (type >= kFirstMessage && type <= kLastMessage) {
    list = &mMessages;
  } else if (type == kCatalogMember && !(hasKey && IsSchemaKey(key))) {
    list = &mCatalogs;
  }
  Add(*list, message);
}

// To the table itself, if the session has it in use. Whoever closes the file meanwhile waits for the visit.
bool DBNotifications::AddRecordNotification(DBMesg const& message) {
  HBKey<255> key;
  if (!message.GetMesgKey(key)) return false;
  return mSession.VisitFileUser(message.GetFileId(), [&](DBFileUser const& fileUser) {
    DBTableProxy* const proxy = fileUser.FindTableProxy(Part(key, 1));
    if (!proxy) return;
    if (key.SubKeyCount() == 3) {
      proxy->GetNotifications().AddNotification(HBSerialKey<9>(Part(key, 3)), message.AttnCode());
    } else {
      proxy->GetNotifications().AddNotification(message.AttnCode());
    }
  });
}

// A session that never asks keeps no more than this: then it forgets all that it knows of the files.
void DBNotifications::Add(List& list, DBMesg const& message) {
  constexpr std::uint32_t kMost = 500;
  list.messages.AddMessage(std::make_unique<DBMesg>(message));
  if (list.count.fetch_add(1, std::memory_order_relaxed) + 1 < kMost) return;
  std::uint32_t const type = message.AttnCode() & kTypeMask;
  if (type >= kFirstMessage && type <= kLastMessage) {
    list.messages.GetMessageW();  // the oldest request
    return;
  }
  list.count = 0;
  std::set<std::int32_t> files;
  while (std::unique_ptr<DBMesg> const former = list.messages.GetMessageW())
    files.insert(former->GetFileId());
  for (std::int32_t const file : files) {
    auto all = std::make_unique<DBMesg>(DBMesg::kUsualCapacity);
    all->SendTo() = message.SendTo();
    all->AttnCode() = kAllCatalogs;
    all->Push(file);
    all->Push(KNull);
    list.messages.AddMessage(std::move(all));
  }
}

void DBNotifications::ProcessNotifications(std::uint16_t lists, bool wait) {
  for (auto const& [bit, list] : {std::pair<std::uint16_t, List*>{kSchema, &mSchema},
                                  {kCatalogs, &mCatalogs},
                                  {kMessages, &mMessages}}) {
    if (!(lists & bit) || !list->messages.HasMessages()) continue;
    if (wait) {
      list->lock.WriterGrab();
    } else if (!list->lock.WriterTryGrab()) {
      continue;
    }
    struct Release {
      ~Release() { lock.WriterRelease(); }
      SharingLock& lock;
    } const release{list->lock};
    list->count = 0;
    if (list == &mMessages) {
      ProcessMessages();
    } else {
      list->messages.ProcessMessages(&Dispatch, &mSession);
    }
  }
}

// One request at a time: the application may close the file for it. The rest waits for the next call.
void DBNotifications::ProcessMessages() {
  while (std::unique_ptr<DBMesg> const message = mMessages.messages.GetMessageW()) {
    if (Deliver(*message)) return;
  }
}

bool DBNotifications::Deliver(DBMesg& message) {
  std::shared_ptr<DBFileUser> const found = mSession.GetFileUserRefFromID(message.GetFileId());
  if (!found && message.GetFileId() != 0) return false;
  DBFileUser& fileUser = found ? *found : mSession.GetNullFileUser();
  std::uint32_t const code = message.AttnCode() & kTypeMask;
  if (code % kFirstMessage != 0) return false;
  DBNotifyPkg package;
  message.Reset();
  if (!message.Pop(package.value) || !message.Pop(package.text1) || !message.Pop(package.text2)) return false;
  if (code < kFirstDisconnection) {
    fileUser.NotifyCloseRequest(code, package, message.ReplyTo());
  } else {
    fileUser.NotifyDisconnect(code, package);
  }
  return true;
}

std::uint32_t DBNotifications::CountMessages() const {
  PendingCount const pending = sPendingCount;
  return (pending ? pending() : 0) + mSchema.messages.CountMessages() + mCatalogs.messages.CountMessages() +
         mMessages.messages.CountMessages();
}

bool DBNotifications::Dispatch(DBSession* session, DBMesg& message) {
  if (!session) return true;
  std::shared_ptr<DBFileUser> const fileUser = session->GetFileUserRefFromID(message.GetFileId());
  HBKey<255> key;
  if (!fileUser || !message.GetMesgKey(key)) return true;
  switch (message.AttnCode() & kTypeMask) {
    case kCatalogMember:
      return fileUser->NotifyCatalogChange(key, true);
    case kAllCatalogs:  // guests hear of changed preferences by it, too
      fileUser->ReadPreferences();
      return fileUser->NotifyCatalogChange(KNull, false);
    case kTableData:
      if (DBTableProxy* const proxy = fileUser->FindTableProxy(Part(key, 1))) proxy->ClearCachedData();
      return fileUser->NotifyCatalogChange(key, false);
    case kFieldValue: {
      DBTableProxy& proxy = fileUser->GetTableProxy(Part(key, 1));
      proxy.TouchChangeCount();
      proxy.TouchDirtyCount();
      NotifyValue(proxy, key);
      return true;
    }
    case kLayout: {
      HBKey<255> layout;
      layout.Concat(KLayoutDefs, KItems, Part(key, 1));
      return fileUser->NotifyCatalogChange(layout, false);
    }
    default: {
      HBKey<5> preferences;
      preferences.Concat(KStatus, KDefaults);
      if (!(key == preferences)) return true;
      fileUser->ReadPreferences();
      fileUser->ResetShareable();
      fileUser->ApplyRemoteThumbnailStorageManagerSettings();
      static_cast<void>(fileUser->ApplyDocumentThumbnails());  // which most files don't have
      return true;
    }
  }
}

}  // namespace Velmar
