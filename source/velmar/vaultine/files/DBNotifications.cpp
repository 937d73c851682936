#include "DBNotifications.h"

#include "DBFieldCatalog.h"
#include "DBSession.h"
#include "DBTableProxy.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kTypeMask = 0xFF;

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

void DBNotifications::SendMesg(DBMesg& message, bool /*take*/) {
  if (message.SendTo().GetConnection()) return;  // NOT BUILT YET: guests on other machines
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
  message.SendTo().Set(fileUser.GetSession().GetSessionID(), nullptr);
  SendMesg(message, true);
}

// The list of sessions is held meanwhile, so that the receiver does not go.
void DBNotifications::LocalSendMesg(DBMesg& message) {
  message.Marshall();
  std::uint32_t const receiver = message.SendTo().GetSessionId();
  DBSession::GetSessionList().ForEach([&](DBSession* session) {
    if (session->GetSessionID() != receiver) return true;
    session->GetNotificationQueue().InsertMesg(message);
    return false;
  });
}

// --- Receiving ---------------------------------------------------------------------------------------------

void DBNotifications::InsertMesg(DBMesg& message) {
  if (message.AttnCode() & kHostFileId) return;  // NOT BUILT YET: files of other machines
  std::uint32_t const type = message.AttnCode() & kTypeMask;
  HBKey<255> key;
  if (type != kRecord) {
    if (InsertCallback const callback = sInsertCallback; callback && callback(*this, message)) return;
  }
  bool const hasKey = message.GetMesgKey(key);
  List* list = &mSchema;
  if (type >= kFirstMessage && type <= kLastMessage) {
    list = &mMessages;
  } else if (type == kCatalogMember && !(hasKey && IsSchemaKey(key))) {
    list = &mCatalogs;
  }
  list->messages.AddMessage(std::make_unique<DBMesg>(message));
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
    list->messages.ProcessMessages(&Dispatch, &mSession);
  }
}

std::uint32_t DBNotifications::CountMessages() const {
  return mSchema.messages.CountMessages() + mCatalogs.messages.CountMessages() +
         mMessages.messages.CountMessages();
}

bool DBNotifications::Dispatch(DBSession* session, DBMesg& message) {
  if (!session) return true;
  std::shared_ptr<DBFileUser> const fileUser = session->GetFileUserRefFromID(message.GetFileId());
  HBKey<255> key;
  if (!fileUser || !message.GetMesgKey(key)) return true;
  HBKey<255> part;
  switch (message.AttnCode() & kTypeMask) {
    case kRecord: {
      HBSerialKey<5> const table([&] {
        key.Extract(part, 1);
        return part;
      }());
      HBSerialKey<9> row(KAll);
      if (key.SubKeyCount() >= 3) {
        key.Extract(part, 3);
        row = HBSerialKey<9>(part);
      } else if (key.SubKeyCount() != 1 || !(message.AttnCode() & kDeleted)) {
        return true;
      }
      fileUser->GetTableProxy(table).NotifyRecordChange(row, message.AttnCode());
      return true;
    }
    case kCatalogMember:
      return fileUser->NotifyCatalogChange(key, true);
    case kAllCatalogs:
      return fileUser->NotifyCatalogChange(KNull, false);
    case kTableData:
      key.Extract(part, 1);
      fileUser->GetTableProxy(part).ClearCachedData();
      return fileUser->NotifyCatalogChange(key, false);
    case kFieldValue: {
      key.Extract(part, 1);
      DBTableProxy& proxy = fileUser->GetTableProxy(part);
      proxy.TouchChangeCount();
      proxy.TouchDirtyCount();
      return true;
    }
    case kLayout: {
      key.Extract(part, 1);
      HBKey<255> layout;
      layout.Concat(KLayoutDefs, KItems, part);
      return fileUser->NotifyCatalogChange(layout, false);
    }
    default: {
      HBKey<5> preferences;
      preferences.Concat(KStatus, KDefaults);
      HBPosition root(fileUser->GetMainFile(), KNull);
      if (key == preferences) fileUser->GetPreferences().Read(root, preferences);
      return true;
    }
  }
}

}  // namespace Velmar
