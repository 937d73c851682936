#include <sys/resource.h>

#include <random>

#include "DBQueryProgram.h"
#include "HBSubTree.h"
#include "NetHostSession.h"
#include "RCPerformScriptOnHost.h"
#include "SharedShop.h"
#include "support/Clock.h"
#include "support/Thread.h"
#include "vaultine/locks/DBGuestLockCount.h"
#include "vaultine/locks/DBLockMgr.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/HostRules.h"
#include "vaultine/remote/RCDownload.h"

namespace Velmar {
namespace {

// What a call of each kind has behind its header, in the order in which it is pushed: numbers by their bytes, Keys, Texts, Bytes with their
// length, and the Nodes of a transfer.
struct Form {
  std::int8_t call;
  char const* values;
};
constexpr Form kForms[] = {{13, "NB1K"},     {14, "NB1K"},      {15, "NK"},     {20, "N2"},
                           {21, "1411TTT"},  {22, "24"},        {23, "N"},      {30, "TK2"},
                           {60, "841K4442"}, {61, "84K4422"},   {62, "44K442"}, {63, "44K44"},
                           {-64, "K44TT4"},  {65, "441"},       {66, "T128"},   {-67, "K442TT4"},
                           {70, "NB14"},     {71, "K44"},       {72, "KKT44"},  {73, "K"},
                           {75, "BTTTTT22"}, {77, "NBTTTT22"},  {78, "8TTT2"},  {80, "21TTTTT2BTTTTTTTT14"},
                           {82, ""},         {83, "4"},         {84, "4"},      {85, "4KK"},
                           {86, "N"},        {87, "K4"},        {88, "NKKT88"}, {89, "N4"},
                           {90, "NK"},       {91, "NB1K"},      {92, "NK1"},    {93, "NK"},
                           {95, "KKTTT484"}, {96, "8844KK184"}, {97, "KK1"},    {98, "KKT"},
                           {99, "TKK2K"},    {100, "N41"},      {81, ""}};  // at last

// Draws what such a call says: mostly what there is in the file, in any place, and now and then anything.
class Forger {
public:
  Forger(DBFileUser& file, std::vector<HBSerialKey<5>> const& tables) {
    for (HBSerialKey<5> const& table : tables) mParts.emplace_back(table);
    for (HBAbstractKey const* const part : std::initializer_list<HBAbstractKey const*>{
             &KItems, &KIndex, &KCatalog, &KGlobal, &KLibrary, &KMasterList, &KStatus, &KUserAccounts,
             &KPrivileges, &KPrivilegeExtensions, &KAccess, &KValueLists, &KTableCatalog, &KModified, &KAll})
      mParts.emplace_back(*part);
    for (std::uint64_t const row : {1, 2, 3, 1000000}) mParts.emplace_back(HBSerialKey<9>(row));
    mFile = static_cast<std::uint32_t>(file.GetMainFile()->GetSerialNumber());
    for (int i = 0; i < 60; ++i) mTrees.push_back(MakeTree());
    for (int const opcode : {1, 3, 4, 5, 6, 7, 8, 10, 11, 12, 13, 14, 17, 18, 19, 40, 41, 42, 43, 50, 51}) {
      for (int i = 0; i < 6; ++i) mTrees.push_back(MakeProgram(static_cast<std::uint8_t>(opcode)));
    }
  }

  std::uint32_t Draw(std::uint32_t count) { return mDice() % count; }
  HBKey<255> DrawKey() {
    HBKey<255> key(KNull);
    for (std::uint32_t parts = Draw(5); parts > 0; --parts)
      key.Append(mParts[Draw(static_cast<std::uint32_t>(mParts.size()))]);
    return key;
  }
  std::uint64_t DrawNumber() {
    std::uint64_t const known[] = {mFile, mFile,    mFile,      0,          1,          2,         3,
                                   5,     1u << 20, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, UINT64_MAX};
    return Draw(3) == 0 ? Draw(14) : known[Draw(std::size(known))];
  }
  std::string DrawBytes(std::uint32_t most) {
    std::string bytes(Draw(most), '\0');
    for (char& byte : bytes) byte = static_cast<char>(mDice());
    return bytes;
  }
  std::string DrawNodes() {
    std::string nodes = mTrees[Draw(static_cast<std::uint32_t>(mTrees.size()))];
    for (std::uint32_t wrong = Draw(4) == 0 ? Draw(4) : 0; wrong > 0; --wrong)
      nodes[Draw(static_cast<std::uint32_t>(nodes.size()))] = static_cast<char>(mDice());
    return nodes;
  }

private:
  static std::string Pack(HBPosition& tree) {
    std::string bytes(1 << 16, '\0');
    std::uint32_t size = 0;
    std::int16_t depth = 0;
    tree.GetBegin();
    EXPECT_TRUE(SerializeSubTree(reinterpret_cast<unsigned char*>(bytes.data()), size, 1 << 16, depth, tree));
    bytes.resize(size);
    return bytes;
  }
  void PutAny(HBPosition& tree, HBAbstractKey const& place) {
    switch (Draw(3)) {
      case 0:
        return tree.PutSwapped(place, static_cast<std::uint32_t>(DrawNumber())), void();
      case 1:
        return tree.Put(place, DrawKey()), void();
      default:
        std::string const bytes = DrawBytes(12);
        tree.Put(place, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
    }
  }
  std::string MakeTree() {
    HBTempPosition tree;
    for (std::uint32_t nodes = 1 + Draw(5); nodes > 0; --nodes) {
      HBKey<255> place(mParts[Draw(static_cast<std::uint32_t>(mParts.size()))]);
      place.Append(DrawKey());
      PutAny(tree, place);
    }
    return Pack(tree);
  }
  std::string MakeProgram(std::uint8_t opcode) {
    HBTempPosition tree;
    auto const place = [](HBAbstractKey const& area, HBAbstractKey const& part) {
      HBKey<255> path;
      path.Concat(area, HBSerialKey<5>(1), part);
      return path;
    };
    tree.PutSwapped(place(KInstructions, KOpcode), opcode);
    tree.PutSwapped(place(KInstructions, KFileId), mFile);
    for (int parameter = 1; parameter < 0x27; ++parameter) {
      if (parameter != 4 && Draw(2) == 0) PutAny(tree, place(KInstructions, HBKey<2>(parameter)));
    }
    HBKey<255> data;
    data.Concat(KUpload, HBSerialKey<5>(1));
    if (Draw(2) == 0) tree.Put(place(KInstructions, KSrc), data);
    if (Draw(2) == 0) tree.Put(place(KInstructions, KTableKey), mParts[Draw(2)]);
    if (Draw(2) == 0) tree.Put(place(KInstructions, KDest), mParts[Draw(2)]);
    PutAny(tree, place(KUpload, DrawKey()));
    PutAny(tree, place(KUpload, KGlobal));
    return Pack(tree);
  }

  std::mt19937 mDice{20};
  std::uint32_t mFile;
  std::vector<HBKey<255>> mParts;
  std::vector<std::string> mTrees;
};

class ForgedCall final : public RCTransaction {
public:
  ForgedCall(RCConnectionPtr const& line, Form const& form, std::uint32_t session, std::int32_t file,
             Forger& forger)
      : RCTransaction(line, form.call, forger.Draw(2) == 0 ? 1 << 18 : 2'100'000, session, file) {
    for (char const* value = form.values; *value != '\0'; ++value) PushAny(*value, forger);
    if (forger.Draw(8) == 0)
      SetTransactionLength(kHeaderSize + forger.Draw(GetTransactionLength() - kHeaderSize + 1));
  }
  // What comes back; nothing from a host who has refused.
  std::string Ask() {
    if (GetOpCode() < 0) return static_cast<void>(Send()), std::string();
    EXPECT_EQ(Send(), 0) << "the host is gone";
    return {reinterpret_cast<char const*>(GetBuffer()), GetTransactionLength()};
  }

private:
  void PushAny(char kind, Forger& forger) {
    std::string bytes;
    switch (kind) {
      case '1':
        return Push(static_cast<std::uint8_t>(forger.DrawNumber()));
      case '2':
        return Push(static_cast<std::uint16_t>(forger.DrawNumber()));
      case '4':
        return Push(static_cast<std::uint32_t>(forger.DrawNumber()));
      case '8':
        return Push(forger.DrawNumber());
      case 'K':
        return Push(forger.DrawKey());
      case 'T':
        return Push(unistring(forger.Draw(20) == 0 ? 50'000 : forger.Draw(20), u'ß'));
      case 'B':
        bytes = forger.DrawBytes(40);
        Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
        return Push(static_cast<std::uint16_t>(bytes.size()));
      default:
        if (forger.Draw(4) != 0) bytes = forger.DrawNodes();
        Push(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
        Push(static_cast<std::uint32_t>(forger.Draw(9) == 0 ? forger.DrawNumber() : bytes.size()));
        Push(std::uint64_t{0});
        Push(forger.Draw(9) == 0 ? forger.DrawNumber() : 0);  // of a transfer that is under way
        Push(static_cast<std::int16_t>(forger.Draw(9) == 0 ? forger.DrawNumber() : 0xFFFF));
        Push(forger.Draw(9) == 0 ? forger.DrawKey() : HBKey<255>(KNull));
    }
  }
};

class ForgedCallsTest : public SharedShop {
protected:
  void SetUp() override {
    SharedShop::SetUp();
    salaries = AddTable(u"Salaries");
    std::swap(orders, salaries);
    AddFields({{u"Customer", kDataText}, {u"Quantity", kDataNumber}, {u"Price", kDataNumber}});
    AddOrder(u"Ann gets 7261", u"1", u"1");
    std::swap(orders, salaries);
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Readers"), 0);
    DBAccess access;
    access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
    set.SetTableAccess(orders, access);
    set.SetTableAccess(salaries, DBAccess());
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(u"Eve", u"pear", set.GetKey());
    AddGuest(u"Boss", u"oak", DBPrivileges::KFullAccess());
    RCNetworkStack::Get().SetNewConnectionPerBind(true);
    // The scripts of other tests in this process go on until these end them.
    RCNetworkStack::Get().RegisterTransactionClass(RCPerformScriptOnHost::kOpcode, nullptr, "Perform Script");
  }
  void TearDown() override {
    RCNetworkStack::Get().SetNewConnectionPerBind(false);
    SharedShop::TearDown();
  }
  std::string ReadWholeFile() const {
    HBPosition root(file->GetMainFile(), KNull);
    std::string bytes(4 << 20, '\0');
    std::uint32_t size = 0;
    std::int16_t depth = 0;
    root.GetBegin();
    EXPECT_TRUE(SerializeSubTree(reinterpret_cast<unsigned char*>(bytes.data()), size, 4 << 20, depth, root));
    bytes.resize(size);
    return bytes;
  }
  HBSerialKey<5> salaries;
};

TEST_F(ForgedCallsTest, AllHaveARule) {
  for (int call = -128; call < 128; ++call) {
    auto const opcode = static_cast<std::int8_t>(call);
    EXPECT_EQ(HostRules::Find(opcode) != nullptr, !RCNetworkStack::Get().GetTransactionName(opcode).empty())
        << call;
    EXPECT_EQ(HostRules::Find(opcode) != nullptr,
              std::any_of(std::begin(kForms), std::end(kForms),
                          [&](Form const& form) { return form.call == call; }))
        << call << " is to be forged, too";
  }
}

// Whatever anybody says, in each call: nothing changes, and nobody hears what he may not.
TEST_F(ForgedCallsTest, GiveNobodyMoreThanHisAccount) {
  constexpr int kRounds = 60;
  std::int32_t const number = file->GetMainFile()->GetSerialNumber();
  Forger forger(*file, {orders, salaries});
  DBSession reader(DBAuthenticationInfo(u"Eve", u"pear"));
  DBSession former(DBAuthenticationInfo(u"Boss", u"oak"));
  std::shared_ptr<DBFileUser> readers;
  std::shared_ptr<DBFileUser> formers;
  ASSERT_EQ(reader.OpenFileUser(readers, path), 0);
  ASSERT_EQ(former.OpenFileUser(formers, path), 0);
  RCConnectionPtr const formerLine(formers->GetHost()->GetConnection());
  HBKey<30> secret;
  secret.Concat(salaries, KItems, HBSerialKey<9>(1));
  auto const hears = [&](RCConnectionPtr const& line, std::uint32_t id, HBAbstractKey const& place) {
    HBTempPosition come;
    HBPosition::NodeState state = HBPosition::kNoNode;
    static_cast<void>(RCDownloadFromHost(line, id, number).Call(place, come, place, state));
    return state != HBPosition::kNoNode;
  };
  EXPECT_TRUE(hears(formerLine, former.GetSessionID(), secret));
  // As the file has it, and so what travels.
  secret.Append(FieldOf(DBRecordCursor(*file, salaries), u"Customer").GetKey());
  std::string salary(64, '\0');
  std::uint32_t length = 0;
  HBPosition(file->GetMainFile(), KNull).Get(secret, salary.data(), length, 64);
  salary.resize(length);
  ASSERT_GT(length, 8u);
  ASSERT_NE(ReadWholeFile().find(salary), std::string::npos);
  ASSERT_EQ(former.CloseFileUser(formers), 0);
  std::shared_ptr<DBFileUser> notes;
  std::shared_ptr<DBFileUser> elsewhere;
  UniversalPath notesPath;
  ASSERT_EQ(session.CreateFileUser(notes, engine.GetPath("Notes.jkd12")), 0);
  file.swap(notes);
  AddGuest(u"Boss", u"oak", DBPrivileges::KFullAccess());
  file.swap(notes);
  ASSERT_EQ(notes->SetShareable(true), 0);
  MakePathFromNetAddress(notesPath, address, u"Notes");
  ASSERT_EQ(former.OpenFileUser(elsewhere, notesPath), 0);

  struct {
    char const* name;
    RCConnectionPtr line;
    std::uint32_t session;
    HostRules::Needs has;
  } const enemies[] = {{"without a login", Connect(), 5, HostRules::kNothing},
                       {"after his logout", formerLine, former.GetSessionID(), HostRules::kNothing},
                       {"for another file", RCConnectionPtr(elsewhere->GetHost()->GetConnection()),
                        former.GetSessionID(), HostRules::kSession},
                       {"may only read", RCConnectionPtr(readers->GetHost()->GetConnection()),
                        reader.GetSessionID(), HostRules::kFile}};
  for (HBSerialKey<5> const& table : {orders, salaries})
    file->GetMainFile()->GetMasterRecList(table).Flush(false);
  for (auto const& enemy : enemies) {
    std::string const before = ReadWholeFile();
    HBKey<30> list;  // of a table that there is not
    list.Concat(HBSerialKey<5>(orders.GetValue() + 100), KMasterList);
    static_cast<void>(hears(enemy.line, enemy.session, list));
    for (Form const& form : kForms) {
      HostRules::Needs const needed = HostRules::Find(form.call)->guest;
      bool const isSlow = form.call == 75 || form.call == 80;  // passwords are
      for (int i = 0; i < (isSlow ? 6 : kRounds); ++i) {
        std::string const reply = ForgedCall(enemy.line, form, enemy.session, number, forger).Ask();
        ASSERT_EQ(reply.find(salary), reply.npos) << enemy.name << ", call " << int{form.call};
        ASSERT_TRUE(reply.empty() || needed <= enemy.has) << enemy.name << ", call " << int{form.call};
      }
      // With his logout the host notes how often each table has changed.
      ASSERT_TRUE(form.call == 81 || ReadWholeFile() == before) << enemy.name << ", call " << int{form.call};
    }
    EXPECT_FALSE(hears(enemy.line, enemy.session, secret));
  }
  EXPECT_EQ(reader.CloseFileUser(readers), 0);
  AddOrder(u"Cem", u"1", u"1");  // nobody has left a lock
}

// Others wait for locks, so that nobody may have all that he can name, nor for ever.
TEST_F(ForgedCallsTest, LockLittleForLittleRights) {
  DBSession reader(DBAuthenticationInfo(u"Eve", u"pear"));
  std::shared_ptr<DBFileUser> readers;
  ASSERT_EQ(reader.OpenFileUser(readers, path), 0);
  auto const below = [](HBSerialKey<5> const& table, HBAbstractKey const& part) {
    HBKey<30> key;
    key.Concat(table, part);
    return key;
  };
  HBKey<30> order = below(orders, KItems);
  order.Append(HBSerialKey<9>(1));
  auto const lock = [&](HBAbstractKey const& place, DBLockType type) {
    return DBLockMgr::Get()
        .Lock(type, DBLockUser(*readers, 7), DBLock::MakePath(*readers, place), 0, nullptr)
        .GetCode();
  };
  EXPECT_EQ(lock(KGlobal, kDBLockR), kErrorAccessDenied) << "where definitions are changed";
  EXPECT_EQ(lock(orders, kDBLockR), kErrorAccessDenied);
  EXPECT_EQ(lock(below(orders, KCatalog), kDBLockR), kErrorAccessDenied);
  EXPECT_EQ(lock(below(orders, KGlobal), kDBLockX), kErrorAccessDenied);
  EXPECT_EQ(lock(below(orders, KItems), kDBLockIW), kErrorAccessDenied);
  EXPECT_EQ(lock(below(salaries, KItems), kDBLockR), kErrorAccessDenied);
  EXPECT_EQ(lock(order, kDBLockW), kErrorNoRecordAccess);
  HBKey<30> accounts(KUserAccounts);
  accounts.Append(KIndex);
  EXPECT_NE(lock(accounts, kDBLockX), 0) << "which others change";

  // While he reads, nobody commits: for a moment.
  ASSERT_EQ(lock(below(orders, KItems), kDBLockR), 0);
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  auto const guests = index.GetGuests(file->GetMainFile()->GetSerialNumber());
  ASSERT_EQ(guests.size(), 1u);
  DBLockPathPtr const records = DBLock::MakePath(*file, below(orders, KItems));
  DBLock commit(DBLockUser(*file, 8), records, kDBLockIX);
  guests.front()->EndShortLocks();
  EXPECT_EQ(commit.Lock(0), kErrorLockConflict);
  guests.front()->EndShortLocks(0);
  EXPECT_EQ(commit.Lock(0), 0);
  EXPECT_EQ(commit.Unlock(0), 0);
  EXPECT_EQ(lock(below(orders, KItems), kDBLockR), kErrorLockConflict) << "now it is the turn of others";
  guests.front()->EndShortLocks(0);

  // Also when he asks for it again and again, or goes from one place to the next.
  ASSERT_EQ(lock(below(orders, KItems), kDBLockR), 0);
  Tick const first = Tick::CurrentTick();
  Thread::Sleep(20);
  ASSERT_EQ(lock(below(orders, KItems), kDBLockR), 0);
  ASSERT_EQ(lock(order, kDBLockR), 0);
  guests.front()->EndShortLocks(first.DiffCurrentmSecs());
  DBLock edit(DBLockUser(*file, 8), DBLock::MakePath(*file, order), kDBLockX);
  for (DBLock* const each : {&commit, &edit}) {
    EXPECT_EQ(each->Lock(0), 0);
    EXPECT_EQ(each->Unlock(0), 0);
  }
  guests.front()->EndShortLocks(0);

  // Who asks twice for news of a place hears it once.
  DBLock* notices[2] = {};
  for (DBLock*& notice : notices) {
    EXPECT_EQ(DBLockMgr::Get().RequestNotification(notice, DBLockUser(*readers, 0),
                                                   DBLock::MakePath(*readers, orders), {}, 1),
              0);
  }
  DBLockUser const atHost(reader.GetSessionID(), 0, &guests.front()->GetConnection(), true);
  DBLockPathPtr const table = DBLock::MakePath(*file, orders);
  EXPECT_EQ(DBLockMgr::Get().FindLock(atHost, table, kDBLockN), kDBLockN);
  EXPECT_EQ(DBLockMgr::Get().Unlock(*notices[0], 0, {}), 0);
  EXPECT_EQ(DBLockMgr::Get().FindLock(atHost, table, kDBLockN), kDBLockNone);
  for (DBLock* const notice : notices) delete notice;

  std::uint64_t const most = DBGuestLockCount::sMostLocks.exchange(0);
  EXPECT_EQ(lock(below(orders, KItems), kDBLockR), kErrorOutOfMemory);
  DBGuestLockCount::sMostLocks = most;
}

// Each of those who read has his moment, but there is always one. Whoever wants to change something asks again and again.
TEST_F(ForgedCallsTest, ReadInNoTurnsBeforeWhoChangesSomething) {
  std::uint32_t const usual = NetGuestFile::sMostBetweenAsks.exchange(1'000'000);
  struct Guest {
    Guest(UniversalPath const& path, unistring const& name, unistring const& password)
        : session(DBAuthenticationInfo(name, password)) {
      EXPECT_EQ(session.OpenFileUser(file, path), 0);
    }
    DBError Lock(HBAbstractKey const& place, DBLockType type) {
      return DBLockMgr::Get().Lock(type, DBLockUser(*file, 7), DBLock::MakePath(*file, place), 0, nullptr);
    }
    DBSession session;
    std::shared_ptr<DBFileUser> file;
  };
  Guest first(path, u"Eve", u"pear");
  Guest second(path, u"Eve", u"pear");
  Guest ann(path, u"Ann", u"rose");
  HBKey<15> records(orders);
  records.Append(KItems);
  ASSERT_EQ(first.Lock(records, kDBLockR), 0);
  EXPECT_EQ(ann.Lock(records, kDBLockIW), kErrorLockConflict);
  EXPECT_EQ(second.Lock(records, kDBLockR), kErrorLockConflict);
  EXPECT_EQ(first.session.CloseFileUser(first.file), 0);
  EXPECT_EQ(ann.Lock(records, kDBLockIW), 0);
  EXPECT_EQ(second.Lock(records, kDBLockR), 0);
  NetGuestFile::sMostBetweenAsks = usual;
}

// Who may change records keeps them from others, who are told so at once. Any other lock of his they would wait for.
TEST_F(ForgedCallsTest, KeepNobodyWaiting) {
  DBPrivileges set(*file, KUnknown);
  ASSERT_EQ(set.Create(), 0);
  ASSERT_EQ(set.SetName(u"Clerks"), 0);
  DBAccess access;
  for (auto const selector : {DBAccess::kView, DBAccess::kEdit})
    access.SetRowAccessLevel(selector, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
  set.SetTableAccess(orders, access);
  set.SetFileOptions(DBPrivileges::kChangeOwnPassword);
  ASSERT_EQ(set.Commit(), 0);
  AddGuest(u"Ida", u"fig", set.GetKey());
  DBSession clerk(DBAuthenticationInfo(u"Ida", u"fig"));
  std::shared_ptr<DBFileUser> clerks;
  ASSERT_EQ(clerk.OpenFileUser(clerks, path), 0);
  DBHost const& host = *clerks->GetHost();
  auto const lock = [&](HBAbstractKey const& place, DBLockType type) {
    RCTransaction call(RCConnectionPtr(host.GetConnection()), 60, 2085, clerk.GetSessionID(),
                       host.GetFileId());
    call.Push(std::uint64_t{1});
    call.Push(std::uint32_t{0});
    call.Push(std::uint8_t{0});
    call.Push(place);
    call.Push(std::int32_t{0});
    call.Push(host.GetFileId());
    call.Push(std::uint32_t{7});
    call.Push(static_cast<std::uint16_t>(type));
    EXPECT_EQ(call.Send(), 0);
    return int{call.Pop<std::uint16_t>()};
  };
  auto const below = [](HBAbstractKey const& parent, HBAbstractKey const& part, HBAbstractKey const& last) {
    HBKey<255> key(parent);
    key.Append(part, last);
    return key;
  };
  HBKey<255> endless(orders);
  endless.Append(KItems);
  unsigned char const name[60] = {1};
  endless.Append(name, sizeof name);
  EXPECT_EQ(lock(endless, kDBLockX), kErrorAccessDenied)
      << "a lock has no room for it, and is one on all records";
  EXPECT_EQ(lock(below(KUserAccounts, KItems, DBUserAccount(*file, u"Boss").GetKey()), kDBLockW),
            kErrorAccessDenied);
  for (HBKey<4> const& catalog : {KUserAccounts, KPrivilegeExtensions, HBKey<4>(KValueLists)})
    EXPECT_NE(lock(below(catalog, KItems, HBSerialKey<7>(300)), kDBLockW), 0) << "where others make new ones";

  auto const guests =
      DBSession::GetNetHostSession(false)->GetIndex().GetGuests(file->GetMainFile()->GetSerialNumber());
  ASSERT_EQ(guests.size(), 1u);
  HBKey<255> const order = below(orders, KItems, HBSerialKey<9>(1));
  HBKey<255> value(order);
  value.Append(HBSerialKey<5>(1));
  HBKey<255> accounts(KUserAccounts);
  accounts.Append(KIndex);
  HBKey<255> records(orders);
  records.Append(KItems);
  struct Lock {
    HBKey<255> place;
    DBLockType type;
    bool lasts;
  };
  auto const test = [&](Lock const& each) {
    SCOPED_TRACE(each.place.KeyToText().ToUTF8());
    ASSERT_EQ(lock(each.place, each.type), 0);
    DBLock others(DBLockUser(*file, 8), DBLock::MakePath(*file, each.place), kDBLockW);
    EXPECT_EQ(others.Lock(0), kErrorLockConflict);
    guests.front()->EndShortLocks(0);
    EXPECT_EQ(others.Lock(0) != 0, each.lasts);
    static_cast<void>(others.Unlock(0));
    guests.front()->EndShortLocks(0);  // then he may have the next one there
  };
  for (Lock const& each :
       {Lock{order, kDBLockX, false}, Lock{order, kDBLockIW, false}, Lock{value, kDBLockW, false},
        Lock{below(orders, KIndex, KEnd), kDBLockX, false}, Lock{accounts, kDBLockX, false},
        Lock{below(KUserAccounts, KItems, clerks->GetUserAccountKey()), kDBLockW, false},
        Lock{records, kDBLockIX, false}, Lock{records, kDBLockIW, true}, Lock{order, kDBLockW, true}})
    test(each);

  // Those of his commits stay, also where he has had one himself before.
  ASSERT_EQ(lock(records, kDBLockIX), 0);
  static_cast<void>(DBLockMgr::Get().Unlock(DBLockUser(*clerks, 7), DBLock::MakePath(*clerks, records),
                                            kDBLockIX, 0, DBMesgAddr::sNoAddress));
  {
    NetGuestFile::Commit const commitOfHis(*guests.front(), 7);
    NetGuestId const& id = guests.front()->GetId();
    DBLock own(DBLockUser(id.session, 7, id.connection, true), DBLock::MakePath(*file, records), kDBLockIX);
    ASSERT_EQ(own.Lock(0), 0);
    guests.front()->EndShortLocks(0);
    DBLock copy(DBLockUser(*file, 8), DBLock::MakePath(*file, records), kDBLockR);
    EXPECT_EQ(copy.Lock(0), kErrorLockConflict);
    EXPECT_EQ(own.Unlock(0), 0);
    guests.front()->EndShortLocks(0);
  }

  // With full access he may take his time for all but what he only reads.
  DBUserAccount account(*file, u"Ida");
  ASSERT_EQ(account.Open(), 0);
  account.SetPrivilegesKey(DBPrivileges::KFullAccess());
  ASSERT_EQ(account.Commit(), 0);
  DBLock commit(DBLockUser(*file, 8), DBLock::MakePath(*file, records), kDBLockIX);
  EXPECT_EQ(lock(records, kDBLockR), 0);
  EXPECT_EQ(commit.Lock(0), kErrorLockConflict);
  guests.front()->EndShortLocks(0);
  EXPECT_EQ(commit.Lock(0), 0);
  EXPECT_EQ(commit.Unlock(0), 0);
  test({below(orders, KIndex, KEnd), kDBLockX, true});
}

// Each login needs a file of the host's.
TEST_F(ForgedCallsTest, LeaveRoomForOtherLogins) {
  RCNetworkStack::Get().SetNewConnectionPerBind(false);
  DBSession sessions[] = {DBSession(DBAuthenticationInfo(u"Eve", u"pear")),
                          DBSession(DBAuthenticationInfo(u"Eve", u"pear"))};
  std::shared_ptr<DBFileUser> users[2];
  for (int i = 0; i < 2; ++i) ASSERT_EQ(sessions[i].OpenFileUser(users[i], path), 0);
  GuestIndex& index = DBSession::GetNetHostSession(false)->GetIndex();
  RCConnection& line = index.GetGuests(file->GetMainFile()->GetSerialNumber()).front()->GetConnection();
  EXPECT_TRUE(index.HasRoom(line));
  rlimit usual{};
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &usual), 0);
  rlimit const few{4, usual.rlim_max};  // of which logins may have three
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &few), 0);
  bool const hasRoom = index.HasRoom(line);
  bool const haveOthers = index.HasRoom(*users[0]->GetHost()->GetConnection());
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &usual), 0);
  EXPECT_FALSE(hasRoom);
  EXPECT_TRUE(haveOthers);
}

}  // namespace
}  // namespace Velmar
