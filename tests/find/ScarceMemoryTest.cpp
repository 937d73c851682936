#include <pthread.h>

#include <atomic>
#include <cstring>
#include <functional>
#include <new>
#include <optional>
#include <string>
#include <utility>

#include "../files/Accounts.h"
#include "../records/LateIndex.h"
#include "../support/RefusedMemory.h"
#include "DBDamagedFile.h"
#include "DBIndexDispatchQueueGroup.h"
#include "DBIndexSet.h"
#include "DBQuickFind.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBSortTree.h"
#include "DBTaskKind.h"
#include "DBValueList.h"
#include "RelatedRecords.h"
#include "support/Digits.h"
#include "support/DiskCache.h"
#include "support/Task.h"
#include "vaultine/schema/DBSchemaContext.h"

#ifndef VELMAR_SANITIZED

namespace {
thread_local int tRequests = -1;           // that still find memory; the next one finds none
thread_local int tFurther = 0;             // nor do so many after it
std::atomic<int> sRequestsOfWorkers = -1;  // as above, of all that sort and build indexes

bool IsWorker() noexcept {
  char name[16];
  if (::pthread_getname_np(::pthread_self(), name, sizeof name) != 0) return false;
  return std::strcmp(name, "Sorter") == 0 || std::strncmp(name, "Index", 5) == 0;
}
}  // namespace

bool IsMemoryRefused() noexcept {
  if (sRequestsOfWorkers >= 0 && IsWorker() && sRequestsOfWorkers-- == 0) return true;
  if (tRequests == 0 && tFurther-- > 0) return true;
  return tRequests >= 0 && tRequests-- == 0;
}

namespace Velmar {
namespace {

class ScarceMemoryTest : public RelatedRecords {
protected:
  void AddListOfThings() {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(items.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField list(fields, KUnknown);
    ASSERT_EQ(list.Create(), 0);
    ASSERT_EQ(list.SetName(u"Things"), 0);
    list.SetFieldType(DBField::kSummary);
    list.SetDataType(kDataText);
    DBField::SummaryDef summary;
    summary.type = DBField::SummaryDef::kList;
    summary.field = DBFieldSpec(KUnknown, FieldKey(fields, u"What"));
    list.SetSummaryDef(summary);
    ASSERT_EQ(list.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
};

// Whichever request finds none: all values are there, also a long one, or it is an error.
TEST_F(ScarceMemoryTest, ListsAreWhole) {
  AddListOfThings();
  Add(sales, {{u"Who", u"Ann"}});
  std::string whole;
  for (char const c : {'a', 'b', 'c', 'd'}) {
    std::string const thing(c == 'd' ? 5000 : 30, c);
    Add(items, {{u"Sale", u"1"}, {u"What", unistring::FromUTF8(thing)}});
    whole += (whole.empty() ? "" : "\r") + thing;
  }
  for (auto const& [table, formula] :
       {std::pair(sales, u"List ( Items::What )"), {items, u"Things & \"\""}}) {
    for (int requests = 0; tRequests == -1; ++requests) {
      DBRecordCursor const cursor(DBResultSet::Create(*file, table.alias), HBSerialKey<9>(1));
      std::string list;
      tRequests = requests;
      try {
        list = Evaluate(cursor, table, formula);
      } catch (std::bad_alloc const&) {
        list = "#2";
      }
      EXPECT_TRUE(list == whole || list == "#2") << requests << " " << list;
    }
    tRequests = -1;
  }
}

// Whichever request finds none while a find is read anew, it finds by all that it was asked for afterwards.
TEST_F(ScarceMemoryTest, FindsLeaveNothingOut) {
  for (auto const& [name, city] : {std::pair(u"Ann", u"Oslo"), {u"Bob", u"Oslo"}, {u"Bob", u"Rome"}})
    Add(customers, {{u"Name", name}, {u"City", city}});
  DBFieldCatalog& fields = file->GetTableProxy(customers.base).GetFieldCatalog();
  DBFieldSpec const name(customers.alias, FieldKey(fields, u"Name")),
      city(customers.alias, FieldKey(fields, u"City"));
  auto const requests = DBRequestSet::Create(*file, customers.alias);
  for (bool const omits : {false, true}) {
    DBTransaction transaction;
    DBRequestCursor request(requests);
    DBData value;
    ASSERT_EQ(request.Create(transaction), 0);
    ASSERT_EQ(value.SetAsText(omits ? u"Ann" : u"Oslo", file->GetLocale()), 0);
    DBFieldSpec const& spec = omits ? name : city;
    ASSERT_EQ(request.PutData(transaction, value, spec, DBField(fields, spec.GetFieldKey())), 0);
    ASSERT_EQ(request.SetOmitState(transaction, omits), 0);
    ASSERT_EQ(transaction.Commit(), 0);
  }
  DBFind find(*file, customers.alias);
  DBQuickFind quick(*file, file->GetLocale(), customers.alias);
  for (DBFieldSpec const& spec : {name, city}) quick.AddFieldSpec(spec);
  ASSERT_EQ(quick.ParseString(u"bob oslo"), 0);
  auto const check = [&](auto const& read, auto const& ask) {
    bool wasScarce = true;
    for (int request = 0; wasScarce; ++request) {
      SetIndexLanguage(*file, customers.base, name.GetFieldKey(),
                       request % 2 ? Locale::kSwedish : Locale::kEnglish);
      tRequests = request;
      try {
        static_cast<void>(read());
      } catch (std::bad_alloc const&) {
      }
      wasScarce = std::exchange(tRequests, -1) < 0;
      auto const found = DBResultSet::Create(*file, customers.alias);
      ASSERT_EQ(ask(*found), 0) << request;
      ASSERT_EQ(found->GetRowCount(), 1) << request;
      ASSERT_TRUE(found->HasRow(HBSerialKey<9>(2))) << request;
    }
  };
  check([&] { return find.Parse(requests); }, [&](DBResultSet& found) { return found.Find(find); });
  check([&] { return quick.FollowFields(); }, [&](DBResultSet& found) { return found.Find(quick); });
}

// Whichever request finds none while long texts are read: it finds each record, or it is an error.
TEST_F(ScarceMemoryTest, FindsReadAllTexts) {
  constexpr std::int64_t kCount = 3;
  unistring text;  // of so many words that the records are read in place of the index
  for (int i = 0; i < 1000; ++i) text += u"word" + ToDigits(i) + u" ";
  for (int i = 0; i < kCount; ++i) Add(customers, {{u"Name", text}});
  DBQuickFind find(*file, file->GetLocale(), customers.alias);
  find.AddFieldSpec(
      {customers.alias, FieldKey(file->GetTableProxy(customers.base).GetFieldCatalog(), u"Name")});
  ASSERT_EQ(find.ParseString(u"word"), 0);
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    auto const found = DBResultSet::Create(*file, customers.alias);
    DBError error = kErrorOutOfMemory;
    tRequests = requests;
    try {
      error = found->Find(find);
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    EXPECT_TRUE(error != 0 || found->GetRowCount() == kCount) << requests << " " << found->GetRowCount();
  }
}

// Whichever request finds none while somebody adds a value list, or changes it: the next edit is one of its own, and is stored.
TEST_F(ScarceMemoryTest, EditsEndWithWhoeverBeganThem) {
  DBSession another;
  std::shared_ptr<DBFileUser> const second = OpenSecond(another);
  auto const edit = [&](unistring const& name) {
    DBValueList list(*file, KUnknown);
    DBError error = list.Create();
    if (error == 0) error = list.SetName(name);
    return error == 0 ? list.Commit() : error;
  };
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    tRequests = requests;
    try {
      static_cast<void>(edit(u"Refused" + ToDigits(requests)));
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    unistring const next = u"Next" + ToDigits(requests);
    ASSERT_EQ(edit(next), 0) << requests;
    another.ProcessNotifications();
    HBSerialKey<7> key;
    ASSERT_TRUE(second->GetValueListCatalog().GetKeyByName(next, key, true)) << requests;
  }
}

// What is opened again while it is open already begins an edit within the other one.
TEST_F(ScarceMemoryTest, NothingIsHalfOpen) {
  auto const check = [](auto& object, auto const& open) {
    bool wasScarce = true;
    for (int requests = 0; wasScarce; ++requests) {
      DBError error = kErrorOutOfMemory;
      tRequests = requests;
      try {
        error = open();
      } catch (std::bad_alloc const&) {
      }
      wasScarce = std::exchange(tRequests, -1) < 0;
      ASSERT_EQ(object.IsOpen(), error == 0) << requests;
      object.Abort();
    }
  };
  DBValueList list(*file, KUnknown);
  check(list, [&] { return list.Create(); });
  ASSERT_EQ(list.Create(), 0);
  ASSERT_EQ(list.Commit(), 0);
  check(list, [&] { return list.Open(); });
  DBCatalog& lists = file->GetValueListCatalog();
  check(lists, [&] { return lists.Open(); });
  ASSERT_EQ(lists.Open(), 0);
  check(list, [&] { return list.Open(); });
}

// Whatever was begun ends where it is, and the process goes on.
TEST_F(ScarceMemoryTest, NothingIsNeededToGiveUp) {
  UniversalPath const path = engine.GetPath("Other.jkd12"), copy = engine.GetPath("Copy.jkd12");
  DiskCache cache(1 << 20, 1 << 20);  // from which a file's pictures go with it
  gSharedCacheManager = &cache;
  auto const makeFile = [&] {
    std::shared_ptr<DBFileUser> other;
    return session.CreateFileUser(other, path);
  };
  auto const open = [&] {
    std::shared_ptr<DBFileUser> other;
    return session.OpenFileUser(other, copy);
  };
  auto const recover = [&] {
    HRecoverStats stats;
    return DBDamagedFile(copy).Recover(path, stats, nullptr);
  };
  HBSerialKey<5> const alone = Shop::AddOccurrence(u"Alone");
  auto const relate = [&] {
    DBSchema schema(*file);
    DBError error = schema.Open();
    if (error == 0) error = schema.GetRelationCatalog().Open();
    DBRelation relation(schema.GetRelationCatalog(), KUnknown);
    if (error == 0) error = relation.Create();
    return error == 0 ? relation.SetTables(alone, prices.alias) : error;
  };
  ASSERT_EQ(file->GetMainFile()->Copy(copy, file.get(), false), 0);
  for (std::function<DBError()> const& work :
       {std::function<DBError()>(makeFile), {open}, {recover}, {relate}}) {
    bool wasScarce = true;
    for (int requests = 0; wasScarce; requests += 1 + requests / 8) {
      static_cast<void>(path.Delete());
      tFurther = 10;
      tRequests = requests;
      try {
        DBError const error = work();
        EXPECT_TRUE(error == 0 || tFurther < 10) << requests << " " << error.GetCode();
      } catch (std::bad_alloc const&) {
      }
      wasScarce = std::exchange(tRequests, -1) <= 0;
    }
  }
  tFurther = 0;
  gSharedCacheManager = nullptr;
}

// Whichever request finds none while an index is built: the file is sound, and others can change the field and its records.
TEST_F(ScarceMemoryTest, IndexesKeepNobodyFromTheFile) {
  for (int i = 0; i < 100; ++i) Add(sales, {{u"Who", ToDigits(i * 7919 % 100003) + unistring(60, u'x')}});
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    DBSession another;
    std::shared_ptr<DBFileUser> const second = OpenSecond(another);
    DBField field(*second, sales.base, FieldKey(second->GetTableProxy(sales.base).GetFieldCatalog(), u"Who"));
    tRequests = requests;
    try {
      static_cast<void>(field.BuildIndexIfMissing(DBField::kIndexed));
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(sales.base);
    ASSERT_EQ(fields.Open(), 0);
    DBField known(fields, field.GetKey());
    ASSERT_EQ(known.Open(), 0) << requests;
    known.SetOptions(known.GetOptions() & ~std::uint32_t{DBField::kIndexMask});
    ASSERT_EQ(known.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0) << requests;
    ASSERT_EQ(file->GetMainFile()->Verify(nullptr), 0) << requests;
  }
}

// Whoever of them finds none: all records are sorted or in the index, or it is an error.
TEST_F(ScarceMemoryTest, WorkersLeaveNothingOut) {
  constexpr std::int64_t kRows = 5000;  // which several threads share
  {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, sales.base);
    for (int i = 0; i < kRows; ++i) {
      ASSERT_EQ(cursor.Create(transaction), 0);
      ASSERT_EQ(PutIn(sales, cursor, transaction, {{u"Who", ToDigits(i * 7919 % 100003)}}), 0);
    }
    ASSERT_EQ(transaction.Commit(nullptr, true), 0);
  }
  DBFieldSpec const who(sales.base, FieldKey(file->GetTableProxy(sales.base).GetFieldCatalog(), u"Who"));
  auto const sort = [&] {
    std::shared_ptr<DBRecordSet> const all = DBResultSet::Create(*file, sales.base);
    DBSortSpec order;
    order.Add({DBSortSpec::Entry::kAscending, who, KNull, {}, Locale::kNone});
    DBSortTree tree(*all, order);
    Task task(kSorting, Task::kCancellable, 0, 0);
    DBError const error = tree.Build(all->GetRowIdList(), task);
    return error == 0 ? tree.GetCount() : 0;
  };
  auto const index = [&](bool inGroup) {
    std::shared_ptr<DBIndexSet> const set = DBIndexSet::Create(*file, sales.base, who.GetFieldKey());
    std::optional<DBIndexDispatchQueueGroup> group;
    if (inGroup) group.emplace();
    DBError error = set->IndexAll(DBField::kIndexed, inGroup ? &*group : nullptr);
    if (inGroup) group->WaitUntilDrained();
    if (inGroup && error == 0) error = group->GetError();
    return error == 0 ? DBIndexContext::Get().CountKeys(DBField(*file, who))[0] : 0;
  };
  for (std::function<std::int64_t()> const& work :
       {std::function<std::int64_t()>(sort), {[&] { return index(false); }}, {[&] { return index(true); }}}) {
    bool wasScarce = true;
    for (int requests = 0; wasScarce; requests += 1 + requests / 2) {
      std::int64_t count = 0;
      sRequestsOfWorkers = requests;
      try {
        count = work();
      } catch (std::bad_alloc const&) {
      }
      wasScarce = sRequestsOfWorkers.exchange(-1) < 0;
      EXPECT_TRUE(count == kRows || (wasScarce && count == 0)) << requests << " " << count;
    }
  }
}

// Whichever request of a commit finds none: while its changes wait for another one, others can copy the file.
TEST_F(ScarceMemoryTest, CommitsKeepNobodyFromTheFile) {
  AddFields({{u"Code", kDataText, 0, DBField::kNotEmpty | DBField::kUnique}});
  bool wasScarce = true;
  for (int requests = 0; wasScarce; ++requests) {
    DBTransaction transaction;
    DBRecordCursor cursor(*file, orders);
    ASSERT_EQ(cursor.Create(transaction), 0);
    ASSERT_EQ(Put(cursor, transaction, u"Code", ToDigits(requests)), 0);
    tRequests = requests;
    try {
      static_cast<void>(transaction.Commit(nullptr, true));
    } catch (std::bad_alloc const&) {
    }
    wasScarce = std::exchange(tRequests, -1) < 0;
    ASSERT_EQ(file->Pause(kDBLockR, 0), 0) << requests;
    ASSERT_EQ(file->Resume(), 0);
  }
}

// Whoever could not find out what his account may still do looks again.
TEST_F(ScarceMemoryTest, RightsThatAreTakenAwayEnd) {
  AddAccount(*file, u"Ann", u"x", DBPrivileges::KFullAccess());
  ASSERT_EQ(file->SetShareable(true), 0);
  DBSession other;
  std::shared_ptr<DBFileUser> hers;
  ASSERT_EQ(other.OpenFileUser(hers, engine.GetPath(), nullptr, {u"Ann", u"x"}), 0);
  auto const give = [&](HBSerialKey<7> const& set) {
    DBUserAccount account(*file, u"Ann");
    ASSERT_EQ(account.Open(), 0);
    account.SetPrivilegesKey(set);
    ASSERT_EQ(account.Commit(), 0);
    other.ProcessNotifications();
  };
  for (int requests = 0; tRequests == -1; ++requests) {
    give(DBPrivileges::KReadOnly());
    tRequests = requests;
    try {
      static_cast<void>(hers->HasGlobalAccess());
    } catch (std::bad_alloc const&) {
    }
    int const left = std::exchange(tRequests, -1);
    EXPECT_FALSE(hers->HasGlobalAccess()) << requests;
    give(DBPrivileges::KFullAccess());
    EXPECT_TRUE(hers->HasGlobalAccess()) << requests;
    tRequests = left;
  }
  tRequests = -1;
}

}  // namespace
}  // namespace Velmar

#endif
