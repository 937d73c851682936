#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/BitList.h"
#include "support/File.h"
#include "support/Locks.h"
#include "support/Unistring.h"

namespace Velmar {

class Directory;
class HBEncryptionInfo;
class HBLogFile;
class HBLogRecord;
class HBPad;
class HBPosition;
class HBSupplier;
class HBTranLogManager;
struct HBLoggedOpening;
class HFileLock;
class HFlushJournal;
class HFrame;
class HPage;
class Thread;

// What a verification counted, in pages.
struct HVerifyStats {
  std::uint32_t badBlocks = 0;
  std::uint32_t totalBlocks = 0;
  std::uint32_t processedBlocks = 0;
};

// What a recovery met, in pages.
struct HRecoverStats {
  std::uint32_t badNodes = 0;    // their nodes are damaged; nothing of them is taken
  std::uint32_t zeroed = 0;      // nothing but zeros
  std::uint32_t duplicates = 0;  // hold in part what others held before them; only the rest is taken
  std::uint32_t unreadable = 0;
  std::uint32_t free = 0;
  std::uint32_t found = 0;    // data pages with sound nodes
  std::uint32_t rebuilt = 0;  // of these, the ones taken whole
};

// One database file: its header, its free pages, its locks and the root of its tree. Any thread may use an
// open file; whoever works on the tree holds the storage lock (ReaderGrab, WriterGrab) meanwhile, as
// positions do by themselves. Opening and closing belong to one thread at a time; a closed file can be opened
// again.
class VELMAR_EXPORT HBFile : public File {
public:
  enum HBType : std::uint32_t {
    kNotYetOpened = 0,
    kBeingOpened = 1,
    kNotADatabase = 2,
    kHosted = 3,
    kOlderLayout = 4,
    kCurrentFormat = 5,
  };

  // Several of these are only kept here for the layers above.
  enum OpeningFlag : std::uint32_t {
    kOpenGatherStats = 0x1,
    kOpenForceVerify = 0x2,
    kOpenForRecover = 0x4,
    kOpenFromHibernated = 0x8,
    kOpenRetryOnVerify = 0x10,  // where it would verify, Open answers 16 instead
    kOpenVerifyCatalogsOnly = 0x20,
    kOpenForceClean = 0x40,  // trust a file that was not closed cleanly
    kOpenIgnoreConvAndTampering = 0x80,
    kOpenAllowEncryptedData = 0x100,  // a missing key does not fail the open
    kOpenKeepKeyIfRetry = 0x200,
    kOpenReadOnly = 0x1000,
    kOpenNoTranLog = 0x2000,
  };

  HBFile();
  explicit HBFile(UniversalPath const& path);
  HBFile(UniversalPath const& path, unistring const& subfolder);  // a cache file; see SetupCacheFile
  ~HBFile() override;

  virtual Error CreateOpen(std::uint32_t const* createAttributes = nullptr,
                           HBEncryptionInfo const* info = nullptr);
  virtual Error Open(Permission permission);
  virtual Error ForceOpen(Permission permission);  // a damaged file, for its recovery
  virtual Error SetPagedEOF(std::uint32_t pages, std::uint16_t pageSize);
  virtual void LogPagedEOF(std::uint32_t pages);
  virtual Error GetPagedEOF(std::uint32_t& pages, std::uint16_t pageSize);
  virtual Error Flush();  // kErrorRetry while the file is paused, when something is left to write
  virtual Error Close();
  // Leaves the file on the disk as a clean close would, for someone who copies it. It stays open: changes wait beside
  // it until Resume, which writes them. Only compaction does so before; DidFirstWrite tells.
  virtual Error Pause();
  virtual bool Resume();
  // What is changed from now on reaches neither the disk nor the log until this is taken back, and then the disk all at
  // once.
  Error KeepInMemory(bool keeps);
  // For a tree that is not whole here: positions ask it for what they miss.
  HBSupplier* GetSupplier() const noexcept { return mSupplier.load(std::memory_order_acquire); }
  void SetSupplier(HBSupplier* supplier) noexcept { mSupplier.store(supplier, std::memory_order_release); }
  virtual std::uint16_t GetRemoteHostVersion() { return 0; }

  // After a read or write error: closes without writing, so that the file stays marked as not clean.
  void ForceClose(Error const& error);
  Error PrepareForHibernation();
  // Writes the mark of a clean close in the form of today, unless the file has changed: then its close does.
  bool ConvertCleanClose();
  // Checks every page. With statistics it counts the damaged ones, without it ends at the first. kErrorRetry while the file is
  // paused, when something is left to write.
  Error Verify(HVerifyStats* stats);
  // Brings all that can be read in a damaged file, perhaps opened by ForceOpen, to a new one. Destination and temporary
  // file have just been created. 1 when cancelled; other errors are those of the files that could not be written.
  static Error RecoverFile(HBFile* source, HBFile* destination, HBFile* temporary, HRecoverStats& stats);

  // Whether a path holds a database, and what its header tells of a cleanly closed one.
  static bool IsHBAMFile(UniversalPath const& path);
  static bool GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn, std::int64_t& eof,
                        bool& encrypted);
  static bool GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn, bool& encrypted);
  static bool GetDBInfo(UniversalPath const& path, unistring& name, std::uint64_t& scn);
  static bool GetDBInfo(UniversalPath const& path, std::uint64_t& scn, std::int64_t& eof);
  Error CopyRemoteContainerHeaderTo(File& target) const;
  bool IsRootPageSane();

  // Called under the lock of the file list: the file then stays alive until it is let go, whoever deletes it.
  void Keep();
  void LetGo();

  // In a forked process: its parent goes on with it, and nothing was committed here. So it is neither written nor closed.
  bool IsOfParent() const noexcept;
  // Before a forked process writes what its parent had open. 803: he still has it, or has changed it since. Then it is closed here without
  // what was changed here, and can be opened anew once he has let it go.
  Error TakeOver();
  bool IsOwn() const noexcept;  // opened or taken over by this process
  void NoteFork() noexcept;     // before this process forks
  // At the end of this process. One that it has forked can't go on with what has changed since, and would only keep others out.
  void TakeBack();

  HBType GetHBType() const noexcept { return mType; }
  std::int32_t GetSerialNumber() const noexcept { return mSerialNumber; }
  static std::int32_t GetNewSerialNumber() noexcept {
    std::int32_t number = 0;
    while (number == 0) number = mNextSerialNumber.fetch_add(1, std::memory_order_relaxed);
    return number;
  }
  unistring const& GetUUID() const noexcept { return mName; }
  HBEncryptionInfo const& GetEncryptionInfo() const noexcept { return *mEncryptionInfo; }
  bool IsEncrypted() const noexcept { return mEncryptionType != 0; }
  std::uint32_t GetPageSize() const noexcept { return mBlockSize; }
  std::uint32_t GetPageDataSize() const noexcept { return mPageDataSize; }
  std::int64_t GetPageOffset(std::uint32_t page) const noexcept {
    return static_cast<std::int64_t>(page - 1) * mBlockSize + mDataStart;
  }
  // The largest value that one node holds.
  static constexpr std::uint32_t GetChunkSize() noexcept { return 1000; }
  // Whatever brings pages out of memory, or back, goes through these, so that those of an encrypted file stand
  // nowhere in the clear. A page that can't be encrypted leaves zeros in the block, and closes the file by
  // force.
  void PageToBlock(HPage const& page, std::uint32_t number, unsigned char* block);
  Error DecryptBlock(unsigned char* block, std::uint32_t number) const;  // 824 when it was changed
  // The change number of a page in its form for the disk, 0 for a damaged one.
  std::uint64_t GetChangeOfBlock(unsigned char const* block, std::uint32_t number) const;
  std::uint32_t GetRndSeed() const noexcept { return ~mRandomSeed; }
  void SetCryptPad(std::unique_ptr<HBPad> pad) noexcept;  // of a temporary file, before it is created

  // Databases that the engine keeps for itself, in a folder of the user's or one below.
  static constexpr std::u16string_view kCacheFileExtension = u"fch";
  static constexpr std::u16string_view kCachePrefixFile = u"JKV_";
  static Directory GetCachesDirectory();
  static Directory GetCachesDirectoryForHostedFile(unistring const& subfolder, bool create);
  bool isCacheFile() const;
  // Makes the file, if it has a name and is missing. The first call of the process deletes old ones.
  void SetupCacheFile(unistring const& name, unistring const& subfolder);
  static void SkipCacheFolderCleanup() noexcept;

  void SetOpeningFlags(std::uint32_t flags);
  std::uint32_t GetOpeningFlag() const noexcept { return mOpeningFlags; }
  bool HasOpeningFlag(OpeningFlag flag) const noexcept { return (mOpeningFlags & flag) != 0; }
  bool IsForceVerify() const noexcept { return HasOpeningFlag(kOpenForceVerify); }

  void SetSharingFlag(bool shared) noexcept { mShared = shared; }
  bool GetSharingFlag() const noexcept { return mShared; }
  bool OpenedClean() const noexcept { return mOpenedClean; }
  // While an opening for writing verifies the file, which it then has open for reading alone.
  bool IsOpeningForWriting() const noexcept { return mOpeningForWriting; }
  bool DidFirstWrite() const noexcept { return mFirstWriteDone; }
  bool IsDirty() const noexcept { return mDirty; }
  void SetDirty(bool dirty) noexcept { mDirty = dirty; }
  bool HasChangedPages() const;  // since its last flush
  bool IsFilePaused() const noexcept { return mPaused; }
  // Whether somebody may be copying it from the disk: then its journal gets what is changed.
  bool IsAtRest() const noexcept { return mPaused && mIsAtRest && !mFirstWriteDone; }
  // Of the calling thread: while it verifies or recovers the file, damaged pages don't end the file's use. Others who meet one
  // would take what it lacks for missing.
  bool IsInRecoverCode() const noexcept;
  void SetInRecoverCode(bool on) noexcept;
  bool AreCompressing() const noexcept { return mCompressing; }  // splits leave full pages behind then
  void SetAreCompressing(bool on) noexcept { mCompressing = on; }
  void DetachFreeListOnClose(bool on) noexcept { mRemoveFreeBlocks = on; }

  // Whoever is about to use the tree, and holds no page of it, writes its changes out when they fill the
  // cache: between two operations the pages on disk can be made to fit together, in the midst of one they
  // can't.
  void MakeRoomInCache() {
    if (mFillsCache.load(std::memory_order_relaxed) && mWholeChanges.load(std::memory_order_relaxed) == 0 &&
        !mPaused)
      WriteOut();
  }

  // The clean-close mark goes before the first page is written; it comes back when all of them are. The log may not take
  // it from a file that is paused (16).
  Error DoFirstWrite(bool isForLog = false);

  std::uint64_t GetSCN() const noexcept { return mSCN.load(std::memory_order_relaxed); }
  void SetSCN(std::uint64_t scn) noexcept { mSCN.store(scn, std::memory_order_relaxed); }
  std::uint64_t IncrementSCN() noexcept { return mSCN.fetch_add(1, std::memory_order_relaxed) + 1; }

  // The storage lock, which is the file's own or, without multithreaded access, the engine's. `held` tells
  // that the caller has it already.
  void ReaderGrab(bool held = false, Thread* thread = nullptr) const;
  void ReaderRelease(bool held = false, Thread* thread = nullptr) const;
  void WriterGrab(bool held = false, Thread* thread = nullptr) const;
  void WriterRelease(bool held = false, Thread* thread = nullptr) const;
  bool TryWriterGrab(bool held = false, Thread* thread = nullptr) const;
  // Two files at once, in the one order that can't deadlock; either may be null, and both the same.
  static void ReadWriteGrab(HBFile* first, HBFile* second, Thread* thread = nullptr);
  static void ReadWriteRelease(HBFile* first, HBFile* second, Thread* thread = nullptr);
  static void GrabFreeListMutexes(HBFile* first, HBFile* second, Thread* thread = nullptr);
  static void ReleaseFreeListMutexes(HBFile* first, HBFile* second, Thread* thread = nullptr);
  LongWaitMutex& GetHBAMLock() const noexcept;
  // At most as many index searches as processors run in one file.
  void IndexFindGrab();
  void IndexFindRelease();

  // Free pages, the lowest first, and the highest page in use.
  BitList& GetFreeList() noexcept { return mFreeList; }
  void AddFreePageNum(std::uint32_t page);
  bool GetFirstFreePageAndRemove(std::uint32_t& page);
  void RemoveFreePageNum(std::uint32_t page);
  void ClearFreeList();
  bool IsFreePage(std::uint32_t page) const;
  bool IsFreeListClear() const;
  std::uint32_t CountFreePages() const;
  std::uint32_t CountPages();  // of the file as it lies on the disk
  std::uint32_t GetLastPageNum(bool lock) const;
  std::uint32_t GetLastPageNumAndInc(bool lock);
  void SetLastPageNum(std::uint32_t page, bool lock);
  void ScanForFreeList();  // rebuilds both from the pages themselves
  Error RemoveFreeBlocks();
  Error MergeBlocks(std::uint32_t& pagesFreed);
  Error Cluster();

  HBPosition& GetRootPosition() noexcept { return *mRootPosition; }
  void GetRootPosition(HBPosition& position) const;
  bool DeleteNode(HBAbstractKey const& key);
  void GetNextTempKey(HBAbstractKey& key);

  using File::Write;
  // A page's way to the file: into the redo log first, where there is one.
  Error Write(void const* data, std::uint32_t size, std::uint64_t scn, std::uint32_t page,
              std::int64_t offset, std::uint32_t& written, std::uint32_t logLength);

  // The redo log holds every page written since the file was copied, so that the copy can follow.
  Error SetLogFile(UniversalPath const& path);
  Error ResetLogFile(std::unique_ptr<HBLogFile>& newLog);
  UniversalPath GetLogFilePath() const;
  Error ApplyRedoLog(HBLogRecord const& record);
  bool AddRedoLogForRemoteStorageChange(unistring const& path, unistring const& a, unistring const& b,
                                        bool deleted);
  using RCRootPathCall = UniversalPath (*)(UniversalPath const& file);
  using IsBackupRCCall = bool (*)(UniversalPath const& file);
  static void SetGetRCRootPathCall(RCRootPathCall call) noexcept { sGetRCRootPathCall = call; }
  static void SetIsBackupRCCall(IsBackupRCCall call) noexcept { sIsBackupRCCall = call; }

  // What the transaction log keeps with a file. A logged page may be written only when its change number is
  // at most the log's, which the log raises once the change is in it.
  bool GetTranLogEnable() const noexcept { return mTranLogEnable; }
  void SetTranLogEnable(bool on) noexcept { mTranLogEnable = on; }
  bool GetTranLogTrace() const noexcept { return mTranLogTrace; }
  void SetTranLogTrace(bool on) noexcept { mTranLogTrace = on; }
  bool TLIsControl() const noexcept { return mTLControl; }
  void SetTLIsControl(bool on) noexcept { mTLControl = on; }
  bool TLGetInRecovery() const noexcept { return mTLInRecovery; }
  void TLSetInRecovery(bool on) noexcept { mTLInRecovery = on; }
  HBTranLogManager* TLManager() const noexcept { return mTLManager; }
  void TLSetManager(HBTranLogManager* manager) noexcept { mTLManager = manager; }
  void TLUse() noexcept { ++mTLUseCount; }
  void TLUnuse() noexcept;
  std::uint32_t TLUseCount() const noexcept { return mTLUseCount; }
  std::uint64_t TLGetLoggedSCN() const noexcept { return mLoggedSCN; }
  void TLSetLoggedSCN(std::uint64_t scn);
  void TLSetLogSCN(std::uint64_t scn);
  bool TLWaitWAL(std::uint64_t scn, std::int32_t timeoutSeconds);
  bool TLSignalWAL();
  void SetFlushSeq(std::uint32_t sequence, std::uint64_t scn);
  void SetFlushSCN(std::uint64_t scn);
  void SetFlushedSCN();
  void ClrFlushedSCN();
  std::uint32_t GetFlushSeq() const noexcept { return mFlushSequence; }
  std::uint64_t GetFlushedSCN() const noexcept { return mFlushedSCN; }
  std::uint64_t GetFlushSCNMin() const noexcept { return mFlushSCNMin; }
  std::uint64_t GetFlushSCNMax() const noexcept { return mFlushSCNMax; }

private:
  friend class FileShare;
  friend class HBWholeChange;
  friend class HCacheMgr;
  friend class HBEngine;
  friend class HFrame;

  struct ChangedPage {
    HFrame* frame;
    std::uint32_t page;
  };

  void ForgetFormerUse() noexcept;
  Error SetHBType();
  Error CreateSmallBlockHeader(bool extend, std::uint32_t blockSize);
  Error WriteCleanCloseAndSCN(bool clean);
  Error MarkClean(bool clean);
  std::uint8_t ReadCleanCloseAndSCN();
  Error RequestEncryptionKeyIfNeeded();
  Error FindPassPhrase(unistringSecure& passPhrase, bool& remember);
  Error AskForPassPhrase(unistringSecure& passPhrase, bool& remember);
  void ForgetPassPhrase();
  Error VerifyAtOpen(Permission permission);
  Error RemoveFreeBlocksBeforePause();
  Error PauseNow();
  bool HasNoPages() const;
  bool HasFirstPage() const;
  Error TakeOverRemains();
  Error CheckHardLinks();
  Error SettleFlush(Permission permission, bool keyMissing, bool insists);
  Error FindLastChange();
  Error FollowLog(HBLoggedOpening const& logged, bool writes, bool insists);
  bool LacksPages();
  Error StoreLastPageNumber();
  std::atomic<HBSupplier*> mSupplier{nullptr};  // a file may close while others read
  void WriteOut();
  void LookForFreePages();
  bool HasNews();
  Error TakeOverAlone();
  Error LeaveToParent(Error const& reason);
  void BeginWholeChange();
  Error EndWholeChange();
  Error WhyClosed() const noexcept;  // 0 for an open file
  Error WritePages(unsigned char const* blocks, std::uint32_t firstPage, std::uint32_t count);
  bool IsSpaceShort();
  void NoteChangedFrame(HFrame* frame);
  std::vector<ChangedPage> TakeChangedPages();
  bool BeginFlush();
  bool FlushesAlone() const noexcept;  // while whoever has paused it changes it

  std::atomic<HBType> mType{kNotYetOpened};
  std::int32_t mSerialNumber;
  std::atomic<int> mProcess;                  // which has made this, or committed something since
  std::atomic<std::uint64_t> mLastShared{0};  // change that it had when it forked, or was forked
  std::atomic<bool> mShared{false};
  std::atomic<int> mForcedBy{
      0};  // the error that has closed it, or kept its last changes from it; until it is opened again
  std::uint32_t mDataStart = 0;
  std::uint32_t mBlockSize = 0;
  std::uint32_t mPageDataSize = 0;
  std::uint8_t mEncryptionType = 0;
  std::unique_ptr<HBPad> mPad;
  std::unique_ptr<HBEncryptionInfo> const mEncryptionInfo;
  std::atomic<bool> mHoldsPassPhrase{false};  // in the cache of those of open files
  std::uint32_t mOpeningFlags = 0;
  std::uint32_t mRandomSeed = 0;
  unistring mName;

  std::unique_ptr<HFileLock> const mFileLock;
  Semaphore mIndexSearches;
  mutable Mutex mFreeListMutex;
  BitList mFreeList;
  std::int32_t mLastPageNumber = -1;
  std::uint32_t mPagesUntilSpaceCheck = 0;
  std::uint32_t mLookedAt = 1;  // the last page that LookForFreePages has seen

  std::atomic<bool> mOpenedClean{false};
  bool mOpeningForWriting = false;
  std::atomic<bool> mFirstWriteDone{false};
  Mutex mFirstWriteMutex;
  std::atomic<bool> mRemoveFreeBlocks{true};
  std::atomic<bool> mCompressing{false};
  std::atomic<bool> mPaused{false};
  std::atomic<bool> mIsAtRest{false};  // when paused: by Pause, and not while it is made or closed
  std::atomic<bool> mDirty{false};
  std::atomic<std::uint64_t> mSCN{0};

  HBPosition* mRootPosition;  // made and deleted by the tree, which this floor does not know
  Mutex mTempKeyMutex;
  HBKey<15> mTempKey;

  mutable Mutex mRedoLogMutex;
  std::unique_ptr<HBLogFile> mRedoLog;

  // The frames that were marked as changed since the file's last flush; some may hold other pages by now.
  mutable Mutex mChangedFramesMutex;
  std::vector<HFrame*> mChangedFrames;
  std::atomic<bool> mFillsCache{false};
  std::atomic<std::uint32_t> mWholeChanges{0};  // of the thread that has the storage lock
  std::unique_ptr<HFlushJournal> const mFlushJournal;
  // One flush at a time. Taken by those who have the storage lock, and kept after its release: whoever has
  // this never waits for that.
  Mutex mFlushing;
  std::atomic<std::uint32_t> mPagesToFlush{0};  // marked, and not yet where the next opening finds them
  std::uint32_t mFlushers = 0;  // those who hold a pointer to this file until they have flushed it

  std::atomic<bool> mTranLogEnable{false};
  std::atomic<bool> mTranLogTrace{true};
  std::atomic<bool> mTLControl{false};
  std::atomic<bool> mTLInRecovery{false};
  std::atomic<HBTranLogManager*> mTLManager{nullptr};
  std::atomic<std::uint32_t> mTLUseCount{0};
  std::atomic<std::uint64_t> mLoggedSCN{0};
  std::atomic<std::uint32_t> mFlushSequence{0};
  std::atomic<std::uint64_t> mFlushedSCN{0};
  std::atomic<std::uint64_t> mFlushSCNMin{0};
  std::atomic<std::uint64_t> mFlushSCNMax{0};
  std::atomic<std::uint64_t> mFlushSCNBound{0};
  std::int32_t mLogWaiters = 0;
  mutable CMutex mLogWaitMutex;
  ConditionVar mLogWaitCondition;

  static inline std::atomic<std::int32_t> mNextSerialNumber{1};
  static inline std::atomic<RCRootPathCall> sGetRCRootPathCall{nullptr};
  static inline std::atomic<IsBackupRCCall> sIsBackupRCCall{nullptr};
};

}  // namespace Velmar
