#pragma once

#include <condition_variable>
#include <functional>
#include <list>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <thread>
#include <vector>

#include "DBFile.h"
#include "HBSubTree.h"
#include "HBSupplier.h"
#include "support/Application.h"
#include "support/Workers.h"
#include "vaultine/remote/HeldRows.h"
#include "vaultine/schema/DBRecordNotifications.h"

namespace Velmar {

// What a hosted file's tree has of the host's. It fills itself a place at a time, which is what comes and goes as one: a catalog, a
// table's fields, its list of records, an index, a record. A place that has come stays until the host tells that it has changed,
// and is whole for whoever reads it. Any thread reads, brings and tells; each place is brought by one of them, while the others
// wait for it.
//
// Places come in HostedCopy.cpp, and records in HostedRecords.cpp. HostedNews.cpp follows what the host tells, HostedDifferences.cpp
// compares the copy with him, and HostedTurns.cpp says who waits for whom.
class HostedCopy final : public HBSupplier {
public:
  // Where the places come from. What he answers goes below `to`, under the keys that it has there. Places come aside.
  class Host {
  public:
    // 8003: somebody else has it locked. He may have fallen asleep, and then it comes as it was before his edit.
    virtual Error Download(HBAbstractKey const& place, HBPosition const& to, HBPosition::NodeState& state,
                           bool evenIfLocked) = 0;
    // As his definitions were after so many edits, or 0. 9: by their rules he has kept something back.
    virtual Error DownloadRows(HBAbstractKey const& records, std::vector<std::uint64_t> const& rows,
                               HBLooseNodes& come, std::uint32_t& edits) = 0;
    // Which of the nodes below `counts` have changed another number of times there, or are gone.
    virtual Error CompareCounts(HBPosition const& counts, HBPosition& different) = 0;
    // How many edits its definitions have seen there.
    virtual std::uint32_t CountEdits() = 0;
    // Whoever looks for something that can't come must not take it for missing: the file is closed for him.
    virtual void Lost(Error const& error) = 0;

  protected:
    ~Host() = default;
  };

  HostedCopy(DBFile& file, Host& host) : mFile(file), mHost(host) {}

  bool Supply(HBAbstractKey const& path, std::uint64_t before) override;
  Found SupplyTree(HBAbstractKey const& path, std::uint64_t before, std::string& nodes) override;
  void SupplyBelow(HBAbstractKey const& path) override;
  void SupplyRows(HBAbstractKey const& path, std::uint64_t first, std::size_t most) override;
  void SupplyRows(HBAbstractKey const& path, std::span<std::uint64_t const> rows) override;
  bool ShouldAsk(HBAbstractKey const& path) override;
  std::uint32_t CountQuestions(HBAbstractKey const& path) override;
  std::size_t CountMissing(HBAbstractKey const& path, std::span<std::uint64_t const> rows) override;

  void EndReadingAhead();  // before the file closes

  // For who reads what belongs together. Of a table's records, how often they have changed here.
  std::uint64_t CountNews(HBSerialKey<5> const& table);
  bool HasNews(HBSerialKey<5> const& table, std::uint64_t since);   // or somebody is just following some
  std::uint64_t CountComings() const noexcept { return mComings; }  // of records, told before they are here
  std::uint64_t CountChanges() const noexcept { return mChanges; }  // of all that is here
  // Also of questions about records: what he has said, such as an order that somebody keeps, may be newer than what is here.
  std::uint64_t CountHeard() const noexcept { return mChanges + mAnswers; }
  void NoteAnswer() noexcept { ++mAnswers; }
  // Whether somebody has asked the host for news since then.
  bool IsSettled(std::uint64_t heard) const noexcept { return mSettled == heard; }
  void Settle(std::uint64_t heard) noexcept { mSettled = heard; }

  // Whoever edits what catalogs keep has the copy for himself: others bring nothing and forget nothing meanwhile. Edits may
  // lie within each other.
  void BeginEdit();
  void EndEdit();
  // Whether this thread is bringing something itself, and its application was asked meanwhile. An edit would wait for that, and so for ever.
  bool IsBringing();
  class Edit {
  public:
    explicit Edit(HostedCopy& copy) : mCopy(copy) { mCopy.BeginEdit(); }
    ~Edit() { mCopy.EndEdit(); }
    Edit(Edit const&) = delete;
    Edit& operator=(Edit const&) = delete;

  private:
    HostedCopy& mCopy;
  };

  // What the host tells. It waits while the thread that hears it brings or edits something itself.
  static void AfterOwnWork(std::function<void()> follow);
  static void BeginOwnWork() noexcept;
  static void EndOwnWork();
  static bool IsAtOwnWork() noexcept;
  // All but records and their lists comes anew; false: it has seen so many edits already.
  bool FollowSchema(std::optional<std::uint32_t> edits = std::nullopt);
  // Others may edit faster than somebody can follow. Whoever does has all of which had been told when he began.
  std::uint64_t NoteTold() noexcept { return ++mTold; }
  bool HasFollowed(std::uint64_t told) const noexcept { return told <= mFollowed; }
  bool HasFollowed(HBSerialKey<5> const& table, std::uint64_t told);  // all of its records
  void BeginWith(std::uint32_t edits) noexcept { mSeenEdits = edits; }
  std::uint32_t GetSeenEdits() const noexcept { return mSeenEdits; }
  bool HasEdits(std::uint32_t edits) const noexcept {
    return static_cast<std::int32_t>(edits - mSeenEdits.load()) <= 0;
  }
  // Before the others, for who has it locked there. 8003: records follow it, and so it has to wait for them.
  Error RefreshCatalog(HBAbstractKey const& path);
  void FollowRights();  // somebody of this process may see more than before
  // By the number that NoteTold has given them, news of a former host are known when they come too late.
  static constexpr std::uint64_t kNow = UINT64_MAX;
  void FollowRows(HBSerialKey<5> const& table, DBNotifyLists const& news, std::uint64_t number = kNow);
  // Whoever has committed something sees it at once. The host's own word may come with the answer of another thread's call.
  struct Rows {
    std::vector<std::uint64_t> all;  // ascending
    std::vector<std::uint64_t> created;
    std::vector<std::uint64_t> deleted;
    std::uint64_t told = kNow;  // see NoteTold; a list that was compared later has them
  };
  void FollowOwn(HBSerialKey<5> const& table, Rows const& rows, std::uint64_t number);
  // The host has built a kind of it since it came.
  void ForgetIndex(HBSerialKey<5> const& table, HBSerialKey<5> const& field);

  // Records below a place that have come with the answer to another question. They stay if nothing was told of their table since its
  // news were counted, which was before the question.
  void TakeRows(HBSerialKey<5> const& table, std::uint64_t news, HBPosition const& come);

  // After the connection was lost: what the host has otherwise by now goes, or all records. Behind a table's last one that this knows they are
  // others than before.
  using FindLast = std::function<std::uint64_t(HBSerialKey<5> const& table)>;
  Error CompareWithHost(bool keepsRecords = true, FindLast const& findLast = nullptr);

private:
  using Place = HBKey<30>;
  struct Mover {  // one thread, in one turn of its application
    bool IsThis() const noexcept {
      return by == std::this_thread::get_id() && turn == ApplicationsTurn::GetDepth();
    }
    // It asks its application amid that, which uses the file.
    bool IsAsking() const noexcept {
      return by == std::this_thread::get_id() && turn < ApplicationsTurn::GetDepth();
    }
    std::thread::id by = std::this_thread::get_id();
    int turn = ApplicationsTurn::GetDepth();
  };
  struct Moving {  // comes or goes
    Mover mover;
    bool isOutdated = false;  // it has changed meanwhile
  };
  struct MovingRows {
    HBSerialKey<5> table;
    std::uint64_t first = 0;
    std::uint64_t last = 0;
    bool isWritten = false;  // at this moment: nothing gets outdated until it is there
    Mover mover{};
    std::set<std::uint64_t> outdated{};
    bool isAllOutdated = false;
    bool isLeft = false;  // see LeaveOwn
  };
  struct Table {
    HeldRows held;
    std::uint64_t news = 0;           // how often the host has told something
    int following = 0;                // threads that do: the list doesn't have all yet that they tell of
    std::uint64_t followed = 0;       // when all of it was looked at last: so much had been told
    bool isKeptBack = false;          // by the host, but for what its guests here have made themselves
    bool hasForgotten = false;        // records of which nobody was told
    int timesAhead = 0;               // in turn they came by definitions that weren't here yet
    HeldRows gone;                    // of which he has said that they are deleted
    std::uint64_t asked = 0;          // so much had been told when news last had his list compared,
    std::uint64_t listed = 0;         // and so much when that was done
    bool isRefreshed = false;         // its list is compared with his, and
    std::vector<std::uint64_t> come;  // these are newer than that
    std::uint64_t next = 0;           // whoever asks for this row walks on
    std::uint32_t ahead = 0;          // so many came along with the last one
    std::uint32_t pieces = 0;         // of the most at once, so many were to come ahead of him,
    std::uint32_t left = 0;           // and so many of these have not begun
    std::uint32_t repeated = 0;       // answers in turn that brought only records that were here
  };
  class OwnWork;
  class Following;

  bool Bring(HBAbstractKey const& path, std::uint64_t before);
  void BringRowsFrom(HBAbstractKey const& path, std::uint64_t first, std::size_t most);
  void Lose(Error const& error);
  bool HasNextHost(std::uint64_t losses) const;
  bool BringPlace(Place const& place, std::uint64_t before, bool isContainer = false);
  bool GiveWay(Place const& place);
  bool ComesInVain(Place const& place);
  bool Put(Place const& place, HBPosition const* now, bool isContainer);
  bool MakeRecords(HBSerialKey<5> const& table);
  Found BringRow(HBSerialKey<5> const& table, std::uint64_t row, std::uint64_t before, std::string* nodes);
  std::uint32_t CountAhead(HBSerialKey<5> const& table, std::uint64_t row);
  struct Arrival {
    std::vector<std::uint64_t> asked;
    std::uint64_t ahead = 0;             // nobody has asked yet, and from this row on nothing is under way
    std::optional<std::uint64_t> after;  // the row behind them, for whoever walks on
    bool isKeptBack = false;             // in part at least,
    bool isAhead = false;                // by definitions that weren't here yet: it has to come again,
    bool isLeft = false;                 // as it has when this thread let go of it, see LeaveOwn
    HBLooseNodes nodes;
  };
  bool BringFrom(HBSerialKey<5> const& table, std::uint64_t row, std::uint32_t count, std::uint64_t news,
                 Arrival& come);
  void ReadAhead(HBSerialKey<5> const& table);
  bool BringNext(HBSerialKey<5> const& table);
  bool BringRows(HBSerialKey<5> const& table, std::vector<std::uint64_t> rows, std::uint64_t last,
                 std::uint64_t news);
  bool BringRows(HBSerialKey<5> const& table, std::uint64_t last, std::uint64_t news, Arrival& come);
  static void PutRows(HBPosition& records, HBLooseNodes const& come, std::set<std::uint64_t> const& outdated);
  bool MayBegin() const noexcept {
    return mEdits == 0 ? mWaitingEditors == 0 : mEditor == std::this_thread::get_id();
  }
  template <class IsReady>  // (bool mayBegin)
  void WaitForTurn(std::unique_lock<std::mutex>& lock, IsReady const& isReady);
  void LeaveOwn();
  bool HasLeft(Place const& place);
  static Error AskForPlace(std::function<Error(bool evenIfLocked)> const& ask);
  void AssertMayAsk() const;
  bool IsMine(HBSerialKey<5> const& table);  // whether this thread moves rows of it
  bool IsMoving(HBSerialKey<5> const& table, std::uint64_t first, std::uint64_t last,
                bool isWritten = false) const;
  void Forget(Place const& place);
  void ForgetIndexes(HBSerialKey<5> const& table);
  void ForgetRows(HBSerialKey<5> const& table, std::vector<std::uint64_t> rows);
  bool HasList(HBSerialKey<5> const& table);
  bool ChangeList(HBSerialKey<5> const& table, Rows const& rows, std::uint64_t number);
  Error TryToFollowRows(HBSerialKey<5> const& table, DBNotifyLists const& news, std::uint64_t number = kNow);
  Error RefreshList(HBSerialKey<5> const& table, DBNotifyLists& differences, bool followsNews = true);
  Error RefreshPlaces();
  Error CompareRecords(HBSerialKey<5> const& table, DBNotifyLists& differences);
  void TellOfForgotten(HBSerialKey<5> const& table);
  void FollowLoss(HBSerialKey<5> const& table, DBAbstractRidList& former, std::uint64_t same);

  DBFile& mFile;
  Host& mHost;
  mutable std::mutex mMutex;  // of all that follows; nobody reads or writes the tree under it
  std::condition_variable mChanged;
  std::map<Place, std::uint64_t> mThere;  // all but records, with the number of their arrival
  std::map<Place, std::uint32_t> mAsked;  // how often the host was asked instead, since they have changed
  std::map<Place, std::uint32_t> mVain;   // how often in a row an index was outdated when it came
  std::map<Place, Moving> mMoving;
  std::list<MovingRows> mMovingRows;
  std::list<MovingRows> mLeftRows;
  std::map<HBSerialKey<5>, Table> mTables;
  std::uint64_t mToldBefore = 0;  // this host has begun with nothing: so much others had told
  std::atomic<std::uint64_t> mComings{0};
  std::atomic<std::uint64_t> mChanges{0};
  std::atomic<std::uint64_t> mAnswers{0};
  std::atomic<std::uint64_t> mSettled{0};
  std::atomic<std::uint64_t> mLosses{0};     // questions that a lost host hasn't answered
  std::atomic<std::uint32_t> mSeenEdits{0};  // of the host's: of all of them the definitions are here
  std::atomic<std::uint64_t> mTold{0};
  std::atomic<std::uint64_t> mFollowed{0};
  std::atomic<std::thread::id> mEditor;
  int mEdits = 0;
  int mWaitingEditors = 0;        // others let them go first,
  int mWaitingOthers = 0;         // but for those who have waited
  int mFirstOthers = 0;           // since before the last edit ended
  std::uint64_t mAskedEdits = 0;  // editors take their turns
  std::uint64_t mEndedEdits = 0;
  static constexpr unsigned kPiecesAtOnce = 3;
  WorkerPool mAhead{u"ReadAhead", kPiecesAtOnce};
};

}  // namespace Velmar
