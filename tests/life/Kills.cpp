#include "Kills.h"

#include <spawn.h>
#include <sys/prctl.h>

#include <chrono>
#include <csignal>
#include <thread>

#include "../support/Killed.h"
#include "DBFieldCatalog.h"
#include "DBTable.h"
#include "HBTranLogManagerMain.h"
#include "Life.h"
#include "RCNetworkStack.h"

namespace Velmar {
namespace {

constexpr int kTogether = 5;

// --- Records that only change together -------------------------------------------------------------------------

Key GetOrders(DBFileUser const& file) { return Key(file.GetTableAliasCatalog().GetKeyByName(u"Orders")); }

DBError Put(DBTransaction& changes, DBRecordCursor& order, std::string const& name, std::string const& text) {
  DBField const field = Person::FieldOf(order, name);
  DBData value;
  Must(value.SetAsText(U(text), Locale(), field.GetDataType()));
  return order.PutData(changes, value, DBFieldSpec(order.GetTableAliasKey(), field.GetKey()), field);
}

// Makes them with the first commit. Each of them gets its number.
class Orders {
public:
  Orders(DBFileUser& file, std::string owner, char const* table = "Orders")
      : mFile(file), mOwner(std::move(owner)), mTable(table) {}
  DBError Commit(int number) {
    DBTransaction changes;
    DBError const error = Enter(changes, number);
    return error == 0 ? changes.Commit() : error;
  }
  DBError Enter(DBTransaction& changes, int number) {
    DBError error;
    for (std::size_t i = 0; i < kTogether && error == 0; ++i) {
      DBRecordCursor order(mFile, GetTable());
      if (mRows.size() == i) {
        error = order.Create(changes);
        if (error == 0) error = Put(changes, order, "Owner", mOwner);
        if (error == 0) mRows.push_back(order.GetRowKey());
      } else {
        order.Set(mRows[i]);
      }
      if (error == 0) error = Put(changes, order, "Quantity", std::to_string(number));
    }
    return error;
  }
  void Compare(int number) const {
    for (HBSerialKey<9> const& row : mRows) {
      std::string const is = Person::Get(DBRecordCursor(mFile, GetTable(), row), "Quantity");
      Must(is == std::to_string(number), "an order has ", is, ", should have ", number);
    }
  }
  Orders In(DBFileUser& other) const {
    Orders same(other, mOwner, mTable);
    same.mRows = mRows;
    return same;
  }
  // The number of all that are there; 0: there are none.
  int Read() const {
    std::vector<std::string> numbers;
    for (DBRecordCursor order(mFile, GetTable()); order.GetNext();) {
      if (Person::Get(order, "Owner") == mOwner) numbers.push_back(Person::Get(order, "Quantity"));
    }
    if (numbers.empty()) return 0;
    Must(numbers.size() == kTogether, "there are ", numbers.size(), " ", mTable, " of one commit");
    for (std::string const& number : numbers)
      Must(number == numbers[0], "one commit has left ", numbers[0], " and ", number, " in ", mTable);
    return std::stoi(numbers[0]);
  }
  bool AreHeld(DBTransaction const& changes) const { return changes.IsHeld(mFile, GetBaseTable()); }

private:
  Key GetTable() const { return Key(mFile.GetTableAliasCatalog().GetKeyByName(U(mTable))); }
  Key GetBaseTable() const { return Key(mFile.GetTableCatalog().GetKeyByName(U(mTable))); }

  DBFileUser& mFile;
  std::string const mOwner;
  char const* mTable;
  std::vector<HBSerialKey<9>> mRows;
};

// Takes them out of the file, as soon as nobody else has them. The last commit that was answered had this number. Answers which one is
// there.
std::string TakeAway(DBFileUser& file, std::string const& owner, int answered) {
  using Clock = std::chrono::steady_clock;
  DBTransaction changes;
  std::vector<std::string> numbers;
  Clock::time_point const end = Clock::now() + std::chrono::seconds(150);
  for (DBRecordCursor order(file, GetOrders(file)); order.GetNext();) {
    if (Person::Get(order, "Owner") != owner) continue;
    DBError error = order.HoldRow(changes);
    for (; error == kErrorRecordInUse && Clock::now() < end; error = order.HoldRow(changes))
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    Must(error, "an order of somebody who was killed");
    numbers.push_back(Person::Get(order, "Quantity"));
  }
  Must(numbers.size() == kTogether, numbers.size(), " orders are left of somebody who was killed");
  for (std::string const& number : numbers)
    Must(number == numbers[0] &&
             (number == std::to_string(answered) || number == std::to_string(answered + 1)),
         "commit ", answered, " was answered, and its orders have ", numbers[0], " and ", number);
  for (DBRecordCursor order(file, GetOrders(file)); order.GetNext();) {
    if (Person::Get(order, "Owner") == owner) Must(order.Delete(changes));
  }
  Must(changes.Commit());
  return numbers[0];
}

// The host makes it in all records. Those of others stay as they are.
void AddCalculation(DBFileUser& file, std::string const& name) {
  DBSchema schema(file);
  Must(schema.Open());
  DBFieldCatalog& fields = schema.GetFieldCatalog(GetOrders(file));
  Must(fields.Open());
  DBField field(fields, KUnknown);
  Must(field.Create());
  Must(field.SetName(U(name)));
  field.SetFieldType(DBField::kCalculation);
  field.SetDataType(kDataNumber);
  Must(field.SetCalculation(DBField::kFieldFormula, KUnknown,
                            Text(unistring(u"If ( Owner = 100 ; Quantity * 2 ; \"\" )"))));
  Must(field.Commit());
  Must(schema.Commit());
}

// --- The other processes ---------------------------------------------------------------------------------------

// This program in another part. What it prints are numbers.
class Process {
public:
  explicit Process(std::vector<std::string> arguments) {
    int ends[2];
    Must(::pipe2(ends, O_CLOEXEC) == 0);
    posix_spawn_file_actions_t actions;
    ::posix_spawn_file_actions_init(&actions);
    ::posix_spawn_file_actions_adddup2(&actions, ends[1], STDOUT_FILENO);
    ::posix_spawn_file_actions_addclosefrom_np(&actions, STDERR_FILENO + 1);
    std::vector<char*> words{const_cast<char*>("life")};
    for (std::string& argument : arguments) words.push_back(argument.data());
    words.push_back(nullptr);
    int const error = ::posix_spawn(&mProcess, "/proc/self/exe", &actions, nullptr, words.data(), ::environ);
    ::posix_spawn_file_actions_destroy(&actions);
    ::close(ends[1]);
    mAnswers = ::fdopen(ends[0], "r");
    Must(error == 0 && mAnswers, "another process does not start");
  }
  ~Process() {
    Kill();
    std::fclose(mAnswers);
  }
  Process(Process const&) = delete;
  Process& operator=(Process const&) = delete;

  bool Read(int& number) { return std::fscanf(mAnswers, "%d", &number) == 1; }
  std::string ReadLine() {  // why it has ended
    char line[1000];
    return std::fgets(line, sizeof line, mAnswers) ? line : "";
  }
  void Kill() {
    if (mProcess != 0) KillProcess(std::exchange(mProcess, 0));
  }

private:
  pid_t mProcess = 0;
  std::FILE* mAnswers = nullptr;
};

int AwaitPort(Process& host) {
  int port = 0;
  if (!host.Read(port)) Must(false, "a host ends by itself: ", host.ReadLine());
  return port;
}

void Tell(int number) {
  std::printf("%d\n", number);
  std::fflush(stdout);
}

UniversalPath MakePath(int port, int number, std::string const& name) {
  RCNetAddress address(U("127.0.0." + std::to_string(100 + number)));
  address.SetPort(static_cast<std::uint16_t>(port));
  UniversalPath path;
  MakePathFromNetAddress(path, address, U(name));
  return path;
}

DBAuthenticationInfo const kAdmin(u"Admin", u"");

// At the port that it was given; 0: another program has that. There may be a second file.
int Share(std::string const& file) {
  DBSession session;
  std::shared_ptr<DBFileUser> shared, second;
  if (std::string const path = std::filesystem::path(file).replace_filename("Second.jkd12").string();
      std::filesystem::exists(path)) {
    Must(session.OpenFileUser(second, UniversalPath(U(path)), nullptr, kAdmin));
    Must(second->SetShareable(true));
  }
  Must(session.OpenFileUser(shared, UniversalPath(U(file)), nullptr, kAdmin));
  DBError const error = shared->SetShareable(true);
  if (error != kErrorPortInUse) Must(error);
  Tell(error == 0 ? RCNetworkStack::GetListeningPort() : 0);
  for (;;) ::pause();
}

int CommitAtHost(int port, std::string const& owner) {
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  Must(session.OpenFileUser(file, MakePath(port, 0, "Life"), nullptr, kAdmin));
  Orders orders(*file, owner);
  for (int number = 1;; ++number) {
    Must(orders.Commit(number));
    Tell(number);
  }
}

}  // namespace

int PlayPart(char const* const* arguments) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  Life::KnowPassPhrases();
  std::string const part = arguments[0];
  bool const isHost = part == "host";
  if (isHost)
    HBTranLogManagerMain::instance().SetPrefLogPath(UniversalPath(U(std::string(arguments[1]) + ".log/")));
  RCNetworkStack::SetListeningPort(isHost ? static_cast<std::uint16_t>(std::atoi(arguments[2])) : 0);
  RCNetworkStack::SetListening(RCNetworkStack::kListensPlainly);
  VaultineController engine;
  Must(engine.Start(true, 16 << 10, nullptr, isHost, isHost));
  return isHost ? Share(arguments[1]) : CommitAtHost(std::atoi(arguments[1]), arguments[2]);
}

void KillGuest(Person& me, Draw& draw) {
  if (!me.life.HasGuests()) return;
  // After a disaster the orders of another one may still be there.
  std::string const owner = std::to_string(1000000 * me.number + ++me.codes);
  int answered = 0;
  {
    Process guest({"guest", std::to_string(RCNetworkStack::GetListeningPort()), owner});
    for (int i = draw.Below(40); i >= 0; --i) Must(guest.Read(answered), "a guest ends by himself");
    ::usleep(static_cast<useconds_t>(draw.Below(3000)));
    guest.Kill();
    while (guest.Read(answered)) continue;
  }
  TakeAway(*me.file, owner, answered);
}

// Of two copies of the file, while somebody here changes both at once as a guest.
void KillHost(Person& me, Draw& draw) {
  if (!me.life.HasGuests()) return;
  std::string const folder = me.life.folder + ".host" + me.own, file = folder + "/Other.jkd12", owner = "100";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(folder + "/Other.jkd12.log");
  for (std::string const& path : {file, folder + "/Second.jkd12"})
    Must(me.file->Copy(UniversalPath(U(path))));
  int answered = 0;
  for (bool const isFirst : {true, false}) {
    Process host({"host", file, "0"});
    int const port = AwaitPort(host);
    DBSession session;
    std::shared_ptr<DBFileUser> hosted, second;
    Must(session.OpenFileUser(hosted, MakePath(port, me.number, "Other"), nullptr, kAdmin));
    Must(session.OpenFileUser(second, MakePath(port, me.number, "Second"), nullptr, kAdmin));
    if (isFirst) {
      Orders orders(*hosted, owner), others(*second, owner);
      auto const commit = [&](int number) {
        DBTransaction changes;
        DBError error = orders.Enter(changes, number);
        if (error == 0) error = others.Enter(changes, number);
        return error == 0 ? changes.Commit() : error;
      };
      Must(commit(++answered));
      auto const life = static_cast<useconds_t>(draw.Below(100000));
      std::jthread const killer([&] {
        ::usleep(life);
        host.Kill();
      });
      DBError error;
      while ((error = commit(answered + 1)) == 0) ++answered;
      Must(error == kErrorHostLost, "a commit at a host that was killed answers ", error.GetCode());
      DBRecordCursor order(*hosted, GetOrders(*hosted));
      DBTransaction changes;
      Must(order.Create(changes) == kErrorHostLost, "a host that was killed still gives out records");
    } else {
      std::string const is = TakeAway(*hosted, owner, answered), other = TakeAway(*second, owner, answered);
      Must(is == other, "of two files of a host that was killed, one has commit ", is, ", and one ", other);
    }
    static_cast<void>(session.CloseFileUser(second));
    static_cast<void>(session.CloseFileUser(hosted));
  }
  std::filesystem::remove_all(folder);
}

namespace {

// Orders that somebody has in a found set. Each has a name of its own, also those that others make.
class FoundOrders {
public:
  explicit FoundOrders(DBFileUser& file) : mSet(DBResultSet::Create(file, GetOrders(file), KNull, false)) {}
  static HBSerialKey<9> Make(DBFileUser& file, std::string const& name) {
    DBTransaction changes;
    DBRecordCursor order(file, GetOrders(file));
    Must(order.Create(changes));
    Must(Put(changes, order, "Text", name));
    Must(changes.Commit());
    return order.GetRowKey();
  }
  void Add(std::string const& name) {
    HBSerialKey<9> const row = Make(mSet->GetFileUser(), name);
    mNames[row.GetValue()] = name;
    mSet->AddRow(DBRow(row));
  }
  // A restored backup may lack some, and others may have made theirs under the same numbers.
  void Compare() {
    std::erase_if(mNames, [&](auto const& order) {
      DBRecordCursor const record(mSet->GetFileUser(), GetOrders(mSet->GetFileUser()),
                                  HBSerialKey<9>(order.first));
      bool const isThere = record.RowExists() && Person::Get(record, "Text") == order.second;
      Must(mSet->HasRow(record.GetRowKey()) == isThere, "the found set has ",
           isThere ? "lost " : "another one instead of ", order.second);
      return !isThere;
    });
  }

private:
  std::shared_ptr<DBResultSet> const mSet;
  std::map<std::uint64_t, std::string> mNames;
};

}  // namespace

// A copy of the file gets one host after the other, each at the address of the last one, and its guest goes on there amid his work.
// Meanwhile somebody may have changed the same orders, or put a backup in the file's place and made new ones there.
void ChangeHosts(Person& me, Draw& draw) {
  if (!me.life.HasGuests()) return;
  std::string const folder = me.life.folder + ".hosts" + me.own, file = folder + "/Other.jkd12",
                    backup = folder + "/Backup.jkd12";
  std::filesystem::remove_all(folder);
  std::filesystem::create_directories(file + ".log");
  std::filesystem::create_directory_symlink(me.life.folder + "/Life", folder + "/Life");  // its pictures
  Must(me.file->Copy(UniversalPath(U(file))));
  Holdings const mine = Calculate(me.committed);
  int last = 0, present = 0, inBackup = 0;
  DBSession session;
  std::shared_ptr<DBFileUser> hosted;
  std::optional<Orders> orders;
  std::optional<FoundOrders> found;
  DBTransaction changes;
  // A port that the system gives to a host is not free for the next one as long as connections to it linger.
  int port = AwaitPort(*std::make_unique<Process>(std::vector<std::string>{"host", file, "0"}));
  for (int hosts = 2 + draw.Below(4); hosts > 0; --hosts) {
    Process host({"host", file, std::to_string(port)});
    port = AwaitPort(host);
    if (port == 0) break;
    if (!hosted) {
      Must(session.OpenFileUser(hosted, MakePath(port, me.number, "Other"), nullptr, kAdmin));
      orders.emplace(*hosted, "100");
      found.emplace(*hosted);
    } else {
      DBSession another;  // whose user comes before anybody has noticed
      std::shared_ptr<DBFileUser> anew;
      if (draw.OneIn(2)) {
        DBError opened = another.OpenFileUser(anew, hosted->GetUniversalPath(), nullptr, kAdmin);
        if (opened == kErrorHostLost)  // now it has been noticed
          opened = another.OpenFileUser(anew, hosted->GetUniversalPath(), nullptr, kAdmin);
        Must(opened);
        orders->In(*anew).Compare(present);
        static_cast<void>(another.CloseFileUser(anew));
      }
      Must(session.ReconnectFile(*hosted));
      DBError const error = changes.RelockRecords();
      Must(error == (present == last - 1 ? 0 : 307), "of ", last, " there is ", present, ": ",
           error.GetCode());
      if (error == 0) {
        Must(changes.Commit());
        present = last;
      }
      changes.Abort();
      orders->Compare(present);
      found->Compare();
    }
    std::string const difference = Compare(me.Read(*hosted), mine);
    Must(difference.empty(), "at another host: ", difference);
    for (int i = draw.Below(5); i >= 0; --i) Must(orders->Commit(present = ++last));
    if (draw.OneIn(3)) AddCalculation(*hosted, "Double " + std::to_string(last));
    found->Add("his " + std::to_string(last));
    Must(orders->Enter(changes, ++last));
    DBRecordCursor added(*hosted, GetOrders(*hosted));
    Must(added.Create(changes));
    Must(Put(changes, added, "Owner", "200"));
    host.Kill();

    if (inBackup != 0 && draw.OneIn(2)) {
      std::filesystem::copy_file(backup, file, std::filesystem::copy_options::overwrite_existing);
      present = inBackup;
    }
    if (draw.OneIn(3)) continue;
    DBSession here;
    std::shared_ptr<DBFileUser> opened;
    Must(here.OpenFileUser(opened, UniversalPath(U(file)), nullptr, kAdmin));
    if (draw.OneIn(2)) Must(orders->In(*opened).Commit(present = ++last));
    if (draw.OneIn(2)) FoundOrders::Make(*opened, "of another " + std::to_string(last));
    std::filesystem::remove(backup);
    Must(opened->Copy(UniversalPath(U(backup))));
    inBackup = present;
    Must(here.CloseFileUser(opened));
  }
  changes.Abort();
  static_cast<void>(session.CloseFileUser(hosted));
  std::filesystem::remove_all(folder);
}

namespace {

// A copy of the file at a host, and its guest here.
class Branch {
public:
  Branch(Person& me, DBSession& session, int number)
      : mSession(session), mFile(me.life.folder + ".branches/" + std::to_string(number) + "/Other.jkd12") {
    std::filesystem::create_directories(mFile + ".log");
    Must(me.file->Copy(UniversalPath(U(mFile))));
    mPort = AwaitPort(*std::make_unique<Process>(std::vector<std::string>{"host", mFile, "0"}));
    if (Start()) Must(session.OpenFileUser(guest, MakePath(mPort, number, "Other"), nullptr, kAdmin));
  }
  ~Branch() {
    if (guest) static_cast<void>(mSession.CloseFileUser(guest));
  }
  Branch(Branch const&) = delete;
  Branch& operator=(Branch const&) = delete;

  void Kill() { mHost->Kill(); }
  bool Return() {  // false: another program has its port
    if (!Start()) return false;
    Must(mSession.ReconnectFile(*guest));
    return true;
  }
  int Read(Orders const& orders) const {  // what the host has left
    DBSession session;
    std::shared_ptr<DBFileUser> file;
    Must(session.OpenFileUser(file, UniversalPath(U(mFile)), nullptr, kAdmin, HBFile::kOpenReadOnly));
    return orders.In(*file).Read();
  }

  std::shared_ptr<DBFileUser> guest;

private:
  bool Start() {
    mHost.emplace(std::vector<std::string>{"host", mFile, std::to_string(mPort)});
    return AwaitPort(*mHost) != 0;
  }
  DBSession& mSession;
  std::string const mFile;
  int mPort = 0;
  std::optional<Process> mHost;
};

// Amid it the hosts of some are killed, or a statement to the database fails.
DBError CommitWithLosses(DBTransaction& changes, std::vector<Branch*> const& lost, Draw& draw) {
  char const* const ways[] = {" refused", " before", " after"};
  std::string const step = std::to_string(1 + draw.Below(30)) + draw.From(ways);
  auto const moment = static_cast<useconds_t>(draw.Below(draw.OneIn(2) ? 3000 : 30000));
  if (draw.OneIn(2)) ::setenv("STEP_FAILS", step.c_str(), 1);
  std::jthread killer([&] {
    ::usleep(moment);
    for (Branch* const branch : lost) branch->Kill();
  });
  DBError const error = changes.Commit();
  killer.join();
  ::unsetenv("STEP_FAILS");
  return error;
}

}  // namespace

// One transaction changes the file, copies of it at two hosts, and an external database where there is one. When some of them refuse or
// are lost, he tries it again once they are back, or gives it up.
void CommitInSeveralPlaces(Person& me, Draw& draw) {
  if (!me.life.HasGuests()) return;
  std::filesystem::remove_all(me.life.folder + ".branches");
  std::string const owner = std::to_string(1000000 * me.number + ++me.codes);
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  Must(session.OpenFileUser(file, me.GetPath(), nullptr, kAdmin));
  Branch north(me, session, 1), south(me, session, 2);
  if (!north.guest || !south.guest) return;
  std::vector<Orders> places = {{*north.guest, owner}, {*south.guest, owner}, {*file, owner}};
  if (me.life.hasGoods) places.emplace_back(*file, owner, "Sales");
  std::vector<int> stored(places.size());
  DBTransaction changes;
  for (int number = 1, last = 2 + draw.Below(5); number <= last; ++number) {
    for (Orders& place : places) Must(place.Enter(changes, number));
    std::vector<Branch*> lost;
    for (Branch* const branch : {&north, &south}) {
      if (draw.OneIn(3)) lost.push_back(branch);
    }
    DBError const error = CommitWithLosses(changes, lost, draw);
    Must((error == 0) == changes.IsEmpty(), changes.GetRowCount(), " are held after ", error.GetCode());
    if (!places[2].AreHeld(changes)) stored[2] = number;
    Must(places[2].In(*me.file).Read() == stored[2], "the file lacks what is held no longer");
    for (Branch* const branch : lost) {
      if (!branch->Return()) return changes.Abort();
    }
    Must(changes.RelockRecords(), "after ", error.GetCode());
    bool const givesUp = number > 1 && draw.OneIn(4);
    givesUp ? changes.Abort() : Must(changes.Commit(), "again after ", error.GetCode());
    for (std::size_t i = 0; i < places.size(); ++i) {
      int const is = places[i].Read();
      Must(is == number || (givesUp && is == stored[i]), "place ", i, " has ", is, ", should have ", number);
      stored[i] = is;
    }
  }
  DBSession another;
  std::shared_ptr<DBFileUser> anew;
  Must(another.OpenFileUser(anew, me.GetPath(), nullptr, kAdmin));
  for (std::size_t i = 2; i < places.size(); ++i)
    Must(places[i].In(*anew).Read() == stored[i], "others find something else in place ", i);
  for (Branch* const branch : {&north, &south}) branch->Kill();
  Must(north.Read(places[0]) == stored[0] && south.Read(places[1]) == stored[1], "a host has lost a commit");
  TakeAway(*me.file, owner, stored[2]);
}

}  // namespace Velmar
