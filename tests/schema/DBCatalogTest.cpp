/*
 * Tests how catalog members are opened, changed and stored by two sessions that share one file.
 * Note and Notes are a minimal member and catalog; notes belongs to the first user and theirNotes
 * to the second, and Add stores a member through notes. An edit begins with Open or Create, is
 * seen by others only after Commit, and is given up by Abort; openings may be nested, in a member
 * or within an open catalog. The tests check who is refused meanwhile, what survives a lost or
 * damaged edit, and what the name, order and content lists find.
 */
#include <thread>

#include "SchemaTest.h"
#include "support/Digest.h"
#include "support/Thread.h"
#include "vaultine/locks/DBBundleLock.h"
#include "vaultine/locks/DBLockMgr.h"

namespace Velmar {
namespace {

// Notes in folders: members that are changed one by one, unlike tables and fields.
class Note : public DBCatalogMember {
public:
  Note(DBCatalog& catalog, HBAbstractKey const& key) : DBCatalogMember(catalog, key) {}
  // Only the checksum of the text is stored, not the text, so equal contents can be found by equal
  // checksums.
  void SetContent(char const* content) {
    CRCContext context;
    context.Update(content, std::strlen(content));
    SetMemberData(KCount, context.Get().GetBytes(), CRC::kSize);
  }
};

class Notes : public DBCatalog, public M_DBNameList, public M_DBCustomList, public M_DBCrcIndex {
public:
  explicit Notes(DBFileUser& fileUser)
      : DBCatalog(fileUser, KValueLists, KValueLists, 0),
        M_DBNameList(static_cast<DBCatalog&>(*this)),
        M_DBCustomList(static_cast<DBCatalog&>(*this)),
        M_DBCrcIndex(static_cast<DBCatalog&>(*this)) {}
  // Walks with DBMemberTypedIterator<Note> hand out what is made here as Notes.
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<Note>(*this, key);
  }
};

class DBCatalogTest : public SchemaTest {
protected:
  void SetUp() override {
    SchemaTest::SetUp();
    // Has to come before the second session opens the same path.
    ASSERT_EQ(user->SetShareable(true), 0);
    ASSERT_EQ(other.OpenFileUser(theirs, engine.GetPath()), 0);
    notes.emplace(*user);
    theirNotes.emplace(*theirs);
  }
  void TearDown() override {
    notes.reset();
    theirNotes.reset();
  }
  // With KUnknown the new member gets its key from Create, so the key is read from the note
  // afterwards.
  HBSerialKey<7> Add(char16_t const* name, std::uint64_t flags = 0, char const* content = nullptr) {
    Note note(*notes, KUnknown);
    EXPECT_EQ(note.Create(), 0);
    EXPECT_EQ(note.SetName(name), 0);
    note.SetMemberFlags(flags);
    if (content) note.SetContent(content);
    EXPECT_EQ(note.Commit(), 0);
    return note.GetKey();
  }

  // Members are destroyed in reverse order, so the session goes after the file user and the
  // catalog that need it.
  DBSession other;
  std::shared_ptr<DBFileUser> theirs;
  std::optional<Notes> notes;
  std::optional<Notes> theirNotes;
};

TEST_F(DBCatalogTest, MembersHaveOneEditorEach) {
  HBSerialKey<7> const first = Add(u"First");
  HBSerialKey<7> const second = Add(u"Second");
  Note mine(*notes, first);
  Note same(*theirNotes, first);
  Note another(*theirNotes, second);
  ASSERT_EQ(mine.Open(), 0);
  ASSERT_EQ(mine.SetName(u"Mine"), 0);
  // 8003 is the answer when somebody else has the member open. The name is still the stored one,
  // as the new one isn't committed.
  EXPECT_EQ(same.Open(), 8003);
  EXPECT_EQ(same.GetName(), u"First");
  ASSERT_EQ(another.Open(), 0);
  ASSERT_EQ(another.SetName(u"Theirs"), 0);
  // The whole catalog can't be opened either while another user has one of its members.
  EXPECT_EQ(notes->Open(), 8003);
  ASSERT_EQ(another.Commit(), 0);
  ASSERT_EQ(mine.Commit(), 0);
  // A remote user learns of changes by notifications only, which have to be processed before he
  // sees the new names.
  if (theirs->IsRemote()) other.ProcessNotifications();
  EXPECT_EQ(Names(*theirNotes, DBCatalog::kByName), "Mine, Theirs");
  EXPECT_EQ(theirNotes->GetKeyByName(u"MINE"), first);

  ASSERT_EQ(same.Delete(), 0);
  EXPECT_FALSE(same.Exists());
  // The object outlives its member; opening it then gives 10, not 8003.
  EXPECT_EQ(mine.Open(), 10);
  EXPECT_EQ(notes->GetMemberCount(), 1u);
  EXPECT_FALSE(notes->MemberExists(first));
  {
    Note given(*notes, KUnknown);
    ASSERT_EQ(given.Create(), 0);
    given.Abort();
  }
  EXPECT_EQ(notes->GetMemberCount(), 1u);
  // Keys of new members ascend, also after one was deleted and another given up.
  EXPECT_TRUE(second < Add(u"Third"));
}

// Hosts read a catalog for their guests, and whoever commits a member changes the catalog's data.
TEST_F(DBCatalogTest, NobodyIsRefusedForWhatOthersLockForAMoment) {
  Note note(*theirNotes, Add(u"First"));
  HBKey<15> data(KValueLists);
  data.Append(KIndex);
  // Once the catalog itself is locked for reading, which opening a member must wait out, and once
  // its index exclusively, which opening the whole catalog must wait out.
  for (auto const& [path, type] : {std::pair(HBKey<15>(KValueLists), kDBLockR), std::pair(data, kDBLockX)}) {
    DBLock lock(DBLockUser(*user, DBLockMgr::NextTransactionId()), DBLock::MakePath(*user, path), type);
    ASSERT_EQ(lock.Lock(0), 0);
    // Lets go after 50 milliseconds. The thread is joined at the end of the round, before the lock
    // it uses is destroyed.
    std::jthread const holder([&] {
      Thread::Sleep(50);
      EXPECT_EQ(lock.Unlock(0), 0);
    });
    EXPECT_EQ(type == kDBLockR ? note.Open() : theirNotes->Open(), 0);
    note.Abort();
    theirNotes->Abort();
  }
}

// He may have it open all day.
TEST_F(DBCatalogTest, WhoAddsAMemberWaitsForNobodyWhoHasTheWholeCatalog) {
  struct Impatient : TaskHandler {
    Impatient() { Thread::CurrentThread()->SetTaskHandler(this); }
    ~Impatient() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
    // Returns true 99 times and false from the 100th on, so that a wait which asks it can't last
    // forever.
    bool Continue(Task&) override { return --left > 0; }
    int left = 100;
  } const impatient;
  ASSERT_EQ(theirNotes->Open(), 0);
  Note note(*notes, KUnknown);
  // Refused at once or after a bounded wait; the same object can create the member when the
  // catalog is free.
  EXPECT_EQ(note.Create(), 8003);
  theirNotes->Abort();
  EXPECT_EQ(note.Create(), 0);
  note.Abort();
}

TEST_F(DBCatalogTest, InnerOpeningsEndByThemselves) {
  HBSerialKey<7> const key = Add(u"Old");
  for (bool const inCatalog : {false, true}) {
    SCOPED_TRACE(inCatalog);
    if (inCatalog) {
      ASSERT_EQ(notes->Open(), 0);
    }
    Note note(*notes, key);
    ASSERT_EQ(note.Open(), 0);
    ASSERT_EQ(note.SetName(u"Outer"), 0);
    ASSERT_EQ(note.Open(), 0);
    ASSERT_EQ(note.SetName(u"Inner"), 0);
    // Ends the inner opening only: the name goes back to what the outer one had set.
    note.Abort();
    EXPECT_EQ(note.GetName(), u"Outer");
    ASSERT_EQ(note.Open(), 0);
    ASSERT_EQ(note.SetName(u"Kept"), 0);
    // An inner commit hands its changes to the outer opening. Others still see the old name, and
    // the outer Abort below undoes this one too.
    ASSERT_EQ(note.Commit(), 0);
    EXPECT_EQ(note.GetName(), u"Kept");
    other.ProcessNotifications();
    EXPECT_EQ(Note(*theirNotes, key).GetName(), u"Old");
    note.Abort();
    EXPECT_EQ(note.GetName(), u"Old");
    notes->Abort();
  }
  ASSERT_EQ(notes->Open(), 0);
  ASSERT_EQ(Change<Note>(*notes, key, [](Note& note) { note.CheckOut(); }), 0);
  // 309 is the answer for a member that is checked out. It applies to the user who did so as well,
  // while the other gets 8003 until the catalog is committed.
  EXPECT_EQ(Note(*notes, key).Open(), 309);
  EXPECT_EQ(Note(*theirNotes, key).Open(), 8003);
  ASSERT_EQ(notes->Commit(), 0);
  Note same(*theirNotes, key);
  EXPECT_EQ(same.Open(), 309);
  Note note(*notes, key);
  // With true a member that is checked out opens all the same, which checking it in requires.
  ASSERT_EQ(note.Open(true), 0);
  note.CheckIn();
  ASSERT_EQ(note.Commit(), 0);
  if (theirs->IsRemote()) other.ProcessNotifications();
  EXPECT_EQ(same.Open(), 0);
}

TEST_F(DBCatalogTest, AnEditHasOneObjectForEachOpenMember) {
  HBSerialKey<7> const key = Add(u"Old");
  ASSERT_EQ(notes->Open(), 0);
  for (HBSerialKey<7> const& member : {key, Add(u"New")}) {
    Note first(*notes, member), second(*notes, member);
    ASSERT_EQ(first.Open(), 0);
    first.SetContent("first");
    // Both objects belong to the same user and the same edit, yet the member has one editor at a
    // time. After the commit it is free for the second.
    EXPECT_EQ(second.Open(), 8003);
    EXPECT_EQ(second.Delete(), 8003);
    EXPECT_EQ(first.Commit(), 0);
    EXPECT_EQ(second.Open(), 0);
    second.SetMemberFlags(DBCatalogMember::kMHidden);
    EXPECT_EQ(second.Commit(), 0);
    CRC content;
    // The second object must have started from what the first stored: the checksum is still there,
    // and the first sees the flag.
    EXPECT_EQ(first.GetCRC(content), 0);
    EXPECT_TRUE(first.IsHidden());
  }
  ASSERT_EQ(notes->Commit(), 0);
  EXPECT_EQ(Names(*notes, DBCatalog::kByKey), "Old, New");
}

TEST_F(DBCatalogTest, NothingTakesThePlaceOfAMember) {
  HBSerialKey<7> const key = Add(u"Old");
  ASSERT_EQ(notes->Open(), 0);
  Note note(*notes, key);
  ASSERT_EQ(note.Open(), 0);
  HBKey<255> copy;
  note.GetKeyPath(copy);
  // Removes the edited copy behind the note's back. Committing it must report that, instead of
  // replacing the stored member by nothing.
  ASSERT_TRUE(notes->GetLock()->GetPosition().Delete(copy));
  EXPECT_EQ(note.Commit(), kErrorMissing);
  ASSERT_EQ(notes->Commit(), 0);
  EXPECT_EQ(Note(*notes, key).GetName(), u"Old");
}

TEST_F(DBCatalogTest, MakesNoMemberWithAnObjectThatIsOpen) {
  for (bool const inCatalog : {false, true}) {
    SCOPED_TRACE(inCatalog);
    if (inCatalog) {
      ASSERT_EQ(notes->Open(), 0);
    }
    Note note(*notes, KUnknown);
    ASSERT_EQ(note.Create(), 0);
    ASSERT_EQ(note.SetName(inCatalog ? u"Second" : u"First"), 0);
    // The object already has an open member, which a second Create would push aside.
    EXPECT_EQ(note.Create(), 8003);
    ASSERT_EQ(note.Commit(), 0);

    ASSERT_EQ(note.Create(), 0);
    ASSERT_EQ(note.Open(), 0);
    // The member is new and opened twice. Delete ends both openings, and no member is left over
    // from it.
    EXPECT_EQ(note.Delete(), 0);
    EXPECT_FALSE(note.IsOpen());
    EXPECT_EQ(notes->Commit(), 0);
  }
  EXPECT_EQ(Names(*notes, DBCatalog::kByKey), "First, Second");
}

// Whoever looks for a member may open each one before he knows whether he wants it.
TEST_F(DBCatalogTest, WalksGoOnFromMembersThatAreLeftOpen) {
  for (char16_t const* const name : {u"First", u"Second", u"Third"}) Add(name);
  // Joins the names of the hidden members without a separator, as in "FirstSecond".
  auto const getHidden = [&] {
    std::string names;
    DBMemberTypedIterator<Note> members(*notes, DBCatalog::kByKey);
    while (Note const* const note = members.GetNext())
      names += note->IsHidden() ? note->GetName().ToUTF8() : "";
    return names;
  };
  for (bool const inCatalog : {false, true}) {
    SCOPED_TRACE(inCatalog);
    ASSERT_EQ(inCatalog ? notes->Open() : DBError(), 0);
    // The first pass hides members, the second one, in an open catalog, shows them again.
    std::uint64_t const flags = inCatalog ? DBCatalogMember::kMNone : DBCatalogMember::kMHidden;
    {
      DBMemberTypedIterator<Note> members(*notes, DBCatalog::kByKey);
      Note* first = nullptr;
      while (Note* const note = members.GetNext()) {
        ASSERT_EQ(note->Open(), 0);
        // First and Third are left open, Second is committed at once. The pointer stays good
        // because the iterator keeps an object that is open and takes another one for the next
        // member.
        if (!first) first = note;
        if (note->GetName() != u"Second") continue;
        note->SetMemberFlags(flags);
        ASSERT_EQ(note->Commit(), 0);
      }
      EXPECT_FALSE(members.Current().IsOpen());
      ASSERT_TRUE(first);
      EXPECT_EQ(first->GetName(), u"First");
      first->SetMemberFlags(flags);
      ASSERT_TRUE(members.Get(1));
      // Going back must give the object that is already open; a new one would be refused, and its
      // flags would be missing.
      EXPECT_EQ(&members.Current(), first);
      ASSERT_EQ(members.Current().Commit(), 0);
    }
    ASSERT_EQ(notes->Commit(), 0);
    EXPECT_EQ(getHidden(), inCatalog ? "" : "FirstSecond");
    // Third was still open when the iterator was destroyed, so this must have ended its edit.
    EXPECT_EQ(theirNotes->Open(), 0);  // nobody has one of them open any more
    theirNotes->Abort();
  }
}

// An error of the disk has closed the file where it lay.
TEST_F(DBCatalogTest, NobodyTakesALostEditForStored) {
  HBSerialKey<7> const key = Add(u"Old");
  Note note(*notes, key);
  ASSERT_EQ(note.Open(), 0);
  ASSERT_EQ(note.SetName(u"New"), 0);
  // The uncommitted edit lies in the temporary file. Commit must therefore fail, and the member
  // keeps its stored name.
  user->GetTempFile()->ForceClose(kErrorReadWrite);
  EXPECT_EQ(note.Commit(), kErrorReadWrite);
  EXPECT_FALSE(note.IsOpen());
  EXPECT_EQ(notes->GetKeyByName(u"Old"), key);

  // Succeeds only because the failed commit has let go of the first user's lock.
  ASSERT_EQ(theirNotes->Open(), 0);
  // Succeeds, as it commits into the open catalog only; the loss shows when the catalog itself is
  // committed.
  ASSERT_EQ(Change<Note>(*theirNotes, key, [](Note& own) { ASSERT_EQ(own.SetName(u"New"), 0); }), 0);
  theirs->GetTempFile()->ForceClose(kErrorReadWrite);
  EXPECT_EQ(theirNotes->Commit(), kErrorReadWrite);
  EXPECT_EQ(theirNotes->GetKeyByName(u"Old"), key);
  EXPECT_TRUE(user->HasFile());
}

TEST_F(DBCatalogTest, FindsMembersByNameKindAndContent) {
  HBSerialKey<7> const folder = Add(u"Same", DBCatalogMember::kMFolderBegin);
  HBSerialKey<7> const first = Add(u"same", 0, "one");
  HBSerialKey<7> const second = Add(u"SAME", 0, "two");
  Add(u"Sample", 0, "one");
  Add(DBCatalogMember::FolderEndName.c_str(), DBCatalogMember::kMFolderEnd);
  HBKey<7> key;
  // Names are equal regardless of case, and among equal ones the first key is given, here that of
  // the folder.
  EXPECT_EQ(notes->GetKeyByName(u"same"), folder);
  // The last argument leaves folders out, so the next of the equal names is found.
  EXPECT_TRUE(notes->GetKeyByName(u"same", key, false, true) && key == first);
  ASSERT_EQ(Note(*notes, folder).Delete(), 0);
  ASSERT_EQ(Note(*notes, first).Delete(), 0);
  EXPECT_EQ(notes->GetKeyByName(u"same"), second);
  EXPECT_EQ(notes->GetKeyByName(u"sam"), KUnknown);
  EXPECT_EQ(notes->GetMemberCount(), 3u);
  // Three are left: SAME, Sample and the end of the folder, which isn't counted with true.
  EXPECT_EQ(notes->GetMemberCount(true), 2u);

  DBCatalog::DBMemberIterator found(*notes, DBCatalog::kByCustomOrder);
  found.AddFilter(std::make_unique<DBNameFilter>(*notes, u"MPL"));
  EXPECT_EQ(found.GetNumberAccessible(), 2u);  // the end of the folder too
  ASSERT_TRUE(found.Next());
  EXPECT_EQ(found.Current().GetName(), u"Sample");
  // The filter passes Sample and the folder's end. Sample is first among those but second in the
  // unfiltered order, behind SAME.
  EXPECT_EQ(found.GetTrueIndexFromIndex(1), 2u);

  CRCContext context;
  context.Update("one", 3);
  CRC const one = context.Get();
  ASSERT_TRUE(notes->GetFirstKeyByCRC(one, key));
  EXPECT_EQ(Note(*notes, key).GetName(), u"Sample");
  ASSERT_EQ(Change<Note>(*notes, key, [](Note& note) { note.SetContent("three"); }), 0);
  // The new content must take the old checksum out of the index, or the search would still lead to
  // this member.
  EXPECT_FALSE(notes->GetFirstKeyByCRC(one, key));
}

// Its key sorts behind the rest of the longer name.
TEST_F(DBCatalogTest, ALongerNameHidesNoneOfEqualOnes) {
  HBSerialKey<7> const first = Add(u"Same");
  HBSerialKey<7> const second(1000);
  Note note(*notes, KUnknown);
  // The caller chooses the key, far above the first one, so that both names are equal and only the
  // keys set them apart.
  ASSERT_EQ(note.Create(&second), 0);
  ASSERT_EQ(note.SetName(u"same"), 0);
  ASSERT_EQ(note.Commit(), 0);
  Add(u"Same thing");
  EXPECT_EQ(notes->GetKeyByName(u"SAME"), first);
  ASSERT_EQ(Note(*notes, first).Delete(), 0);
  EXPECT_EQ(notes->GetKeyByName(u"SAME"), second);
  // KUnknown is no member's key, so no member is excepted, and the remaining "same" counts as
  // taken.
  EXPECT_FALSE(notes->IsNameUnique(u"Same", KUnknown));
  EXPECT_EQ(notes->GetKeyByName(u"Sam"), KUnknown);
}

// In a damaged file they may name anything. Whoever stores a value by such a key would write what lies behind that in memory.
TEST_F(DBCatalogTest, ListsGiveNothingThatIsNoKey) {
  HBSerialKey<7> const sound = Add(u"Sound");
  Add(u"Spoilt");
  HBKey<15> names;
  names.Concat(KValueLists, KIndex, KNameList);
  HBPosition list(user->GetMainFile(), names);
  HBKey<255> last;
  list.GetEnd();
  // The list is sorted by name, so its last entry is the one for Spoilt.
  ASSERT_EQ(list.GetPrev(last), HBPosition::kLeafNode);
  list.Put(last, "\x80\x01", 2);
  EXPECT_EQ(notes->GetKeyByName(u"Spoilt"), KUnknown);
  DBCatalog::DBMemberIterator members(*notes, DBCatalog::kByName);
  ASSERT_TRUE(members.Next());
  EXPECT_EQ(members.CurrentKey(), sound);
  // The walk leaves the spoilt entry out instead of handing on a key made from its bytes.
  EXPECT_FALSE(members.Next());
}

}  // namespace
}  // namespace Velmar
