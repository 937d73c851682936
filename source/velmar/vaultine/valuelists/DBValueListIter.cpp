#include "DBValueListIter.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Collation.h"
#include "vaultine/valuelists/CopiedValues.h"
#include "vaultine/valuelists/DBValueListCache.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kNowhere = ~0u;

}  // namespace

struct DBValueListIter::Found {
  explicit Found(RefCountedObjPtr<DBValueListData> const& data) : reader(data) {}
  DBValueListData const& GetData() const noexcept { return reader.GetData(); }
  DBValueListData::Reader reader;
  DBValueListData::Value value;
};

DBValueListIter::DBValueListIter(DBDataType type, Locale const& locale)
    : mType(type == kDataNone ? kDataText : type),
      mLocale(locale),
      mTask(std::in_place, kGatheringValues, Task::kCancellable, 0, 0) {}
DBValueListIter::~DBValueListIter() = default;

// --- Making ------------------------------------------------------------------------------------------------

void DBValueListIterPtr::Setup(DBValueList const& list, DBCursor const& record, DBDataType type,
                               Locale const& locale, bool defer) {
  Setup(list, record, type, locale, defer, false);
}
void DBValueListIterPtr::SetupForUse(DBValueList const& list, DBCursor const& record, DBDataType type,
                                     Locale const& locale, bool defer) {
  Setup(list, record, type, locale, defer, true);
}

void DBValueListIterPtr::Setup(DBValueList const& list, DBCursor const& record, DBDataType type,
                               Locale const& locale, bool defer, bool isForUse) {
  RefCountedObjPtr<DBValueListIter> const made(new DBValueListIter(type, locale));
  static_cast<RefCountedObjPtr<DBValueListIter>&>(*this) = made;
  made->mFileUser = list.GetFileUser().weak_from_this().lock();
  if (!list.Exists()) {
    made->mStatus = kErrorNoValueList;
  } else if (!isForUse &&
             static_cast<DBValueListCatalog&>(list.GetParentCatalog()).IsValueListHidden(list.GetKey())) {
    made->mStatus = kErrorAccessDenied;
  } else if (list.GetType() == DBValueList::kExternalList) {
    std::shared_ptr<DBFileUser> fileUser;
    HBSerialKey<7> key;
    made->mStatus = DBValueList::ResolveExternalValueList(list, fileUser, key);
    if (made->mStatus == 0) Setup(DBValueList(*fileUser, key), record, type, locale, defer, isForUse);
  } else {
    made->SetupList(list, record, defer);
  }
  // A file that is lost seems to have no lists, or none that its user may see.
  if (made->mStatus != 0 && !list.GetFileUser().HasFile()) made->mStatus = list.GetFileUser().WhyClosed();
}

void DBValueListIterPtr::Setup(DBFileUser& fileUser, DBFieldSpec const& field, Locale const& locale,
                               bool byValue, bool defer) {
  RefCountedObjPtr<DBValueListIter> const made(new DBValueListIter(kDataText, locale));
  static_cast<RefCountedObjPtr<DBValueListIter>&>(*this) = made;
  made->mFileUser = fileUser.weak_from_this().lock();
  DBFieldValuesSpec spec;
  spec.primary = field;
  spec.byWord = !byValue;
  made->mIsOfField = true;
  made->mStatus = made->SetSource(fileUser, spec);
  if (made->mStatus == 0 && !defer) made->Generate();
}

DBError DBValueListIter::SetSource(DBFileUser& fileUser, DBFieldValuesSpec const& spec) {
  mSource = std::make_unique<DBFieldValues>(fileUser, spec);
  mType = mSource->GetPrimaryOrder().GetType();
  if (DBField const* const second = mSource->GetSecondaryField()) mSecondaryType = second->GetDataType();
  return mSource->GetStatus();
}

// Whoever hears how far it is may draw a window that shows the same list. The source has one place, from which two can't read on.
struct DBValueListIter::Asking {
  explicit Asking(DBValueListIter& asked) : list(asked) { list.mStatus = int{kErrorNotPossible}; }
  ~Asking() { list.mStatus = error; }
  DBValueListIter& list;
  DBError error;
};

// Others may change the fields before, or meanwhile.
template <class Ask>
void DBValueListIter::AskSource(Ask const& ask) {
  constexpr int kAttempts = 5;
  Asking asking(*this);
  DBError& error = asking.error;
  for (int i = 0; i < kAttempts && error == 0; ++i) {
    bool const isCurrent = mSource->IsCurrent();
    if (i > 0 && isCurrent) return;
    if (!isCurrent) error = SetSource(mSource->GetUser(), DBFieldValuesSpec(mSource->GetSpec()));
    if (error == 0) error = ask();
  }
}

// Each time for the handler that the thread has then: the one of the moment when the list was made may have gone.
template <class Work>
DBError DBValueListIter::Gather(Work const& work) {
  struct Gathering {
    explicit Gathering(Task& begun) : task(begun) { task.Begin(); }
    ~Gathering() { task.End(); }
    Task& task;
  } const gathering(mTask.emplace(kGatheringValues, Task::kCancellable, 0, 0));
  return work(gathering.task);
}

void DBValueListIter::SetupList(DBValueList const& list, DBCursor const& record, bool defer) {
  mSeparator = list.GetSeparator();
  if (list.GetType() == DBValueList::kCustomValues) return SetupCustomList(list);
  if (list.GetType() != DBValueList::kFieldValues) {
    mStatus = kErrorNoValueList;
    return;
  }
  DBFieldValuesSpec spec;
  spec.primary = list.GetPrimaryFieldSpec();
  spec.secondary = list.GetSecondaryFieldSpec();
  mHasSecondary = spec.secondary.HasSpec();
  mShowsOnlySecondary = mHasSecondary && list.HasOptions(DBValueList::kShowOnlySecondary);
  spec.sortsBySecondary = mHasSecondary && list.HasOptions(DBValueList::kSortBySecondary);
  spec.onlyRelated = mIsRelated = list.HasOptions(DBValueList::kOnlyRelated);
  spec.startTable = list.GetStartTable();
  if (!list.GetSortSpec().IsEmpty())
    spec.language = list.GetSortSpec().GetEntries().front().GetLocaleOverride();
  // A second field that is only shown beside the first one doesn't hide that from who may not see it.
  if (mHasSecondary && !mShowsOnlySecondary && !spec.sortsBySecondary) {
    DBField const second(list.GetFileUser(), spec.secondary);
    mHasSecondary = !second.Exists() || second.GetAccessLevel() >= DBField::kReadOnly;
    if (!mHasSecondary) spec.secondary = {};
  }
  mStatus = SetSource(list.GetFileUser(), spec);
  if (mStatus != 0) return;
  if (!mIsRelated) {
    if (!defer || !mSource->IsInIndexOrder()) Generate();
    return;
  }
  // These belong to one record, and nobody else asks for them.
  RefCountedObjPtr<DBValueListData> data;
  {
    Asking asking(*this);
    asking.error = mSource->Generate(data, *mTask, &record);
  }
  if (mStatus == 0) mAll = std::make_unique<Found>(data);
}

void DBValueListIter::SetupCustomList(DBValueList const& list) {
  mIsCustom = true;
  Locale const locale = list.GetFileUser().GetLocale();
  DBFile* const file = list.GetFileUser().GetMainFile();
  if (!file) {
    mStatus = list.GetFileUser().WhyClosed();
    return;
  }
  DBValueListCache::Place const place = DBValueListCache::MakePlace(list, mType);
  // What somebody types into an open list, or into one of an open catalog, is nobody else's until it is committed. When that is
  // given up, the next edit has the same count.
  bool const isEdited = list.IsOpen() || list.GetParentCatalog().IsOpen();
  DBValueListCache* const cache = isEdited ? nullptr : &file->GetValueListCache();
  if (RefCountedObjPtr<DBValueListData> const known = cache ? cache->Find(place) : nullptr) {
    mAll = std::make_unique<Found>(known);
    return;
  }
  DBValueOrder const order(mType, locale.GetType(), locale);
  RefCountedObjPtr<DBValueListData> const data(new DBValueListData(order, order, DBValueListData::kAsTyped));
  Text text;
  // There may be none yet; but what a closed file doesn't tell is no empty list.
  if (!list.GetCustomListData(text) && !list.GetFileUser().IsOpen()) {
    mStatus = list.GetFileUser().WhyClosed();
    return;
  }
  HBPosition position;
  list.GetDataPos(position);
  CopiedValues const copied(position);
  DBValueListData::Value value;
  for (TextIterator line(text.View(), locale); line.GetNextValue();) {
    Text typed(line.GetValue());
    DBData::TranslateToLocale(typed, copied.GetLanguage(typed.AsUnistring(), locale), locale, mType);
    value.primary = typed.View();
    data->Append(value);
  }
  data->Finish();
  if (cache) cache->Store(place, data);
  mAll = std::make_unique<Found>(data);
}

bool DBValueListIter::Generate() {
  if (mAll && !mAll->GetData().IsReadable()) {
    mStatus = kErrorReadWrite;
    return false;
  }
  if (mAll || mStatus != 0 || !mSource) return mAll != nullptr;
  DBFileUser& fileUser = mSource->GetUser();
  DBFile* const file = fileUser.GetMainFile();
  if (!file) {
    mStatus = fileUser.WhyClosed();
    return false;
  }
  RefCountedObjPtr<DBValueListData> data;
  AskSource([&]() -> DBError {
    DBValueListCache::Place const place = DBValueListCache::MakePlace(fileUser, mSource->GetSpec());
    DBValueListCache& cache = place.isPersonal ? fileUser.GetOwnValueLists() : file->GetValueListCache();
    data = cache.Find(place);
    if (data) return 0;
    DBError const error = Gather([&](Task& task) { return mSource->Generate(data, task, nullptr); });
    if (error == 0 && mSource->IsCurrent()) cache.Store(place, data);
    return error;
  });
  if (mStatus != 0) return false;
  mAll = std::make_unique<Found>(data);
  return true;
}

DBFieldSpec DBValueListIter::GetSortedFieldSpec() const {
  if (!mSource) return {};
  return mSource->GetSpec().sortsBySecondary ? mSource->GetSpec().secondary : mSource->GetSpec().primary;
}

bool DBValueListIter::GetByValue() const noexcept { return !mSource || !mSource->GetSpec().byWord; }

void DBValueListIter::SetByValue(bool byValue) {
  if (mStatus != 0 || byValue == GetByValue()) return;
  if (!mIsOfField) {
    mStatus = kErrorNotPossible;
    return;
  }
  DBFieldValuesSpec spec = mSource->GetSpec();
  spec.byWord = !byValue;
  mStatus = SetSource(mSource->GetUser(), spec);
  mAll.reset();
  mSome.reset();
  mIsSubset = false;
  mNext = 0;
}

void DBValueListIter::RemoveEntriesForFileUser(DBFileUser const* fileUser) {
  if (!fileUser) return;
  fileUser->GetOwnValueLists().Clear();
  if (fileUser->GetMainFile()) fileUser->GetMainFile()->GetValueListCache().Clear();
}

void DBValueListIter::MarkForeignListsDirty(DBFileUser const* fileUser, HBSerialKey<5> const& table) {
  DBTableProxy* const proxy = fileUser ? fileUser->FindTableProxy(table) : nullptr;
  if (proxy && proxy->IsForeignTable()) proxy->TouchChangeCount();
}

// --- Reading -----------------------------------------------------------------------------------------------

namespace {

void SetValue(DBData& data, unistring const& value, DBDataType type, Locale const& from, Locale const& to) {
  if (type == kDataText || from.Equivalent(to)) {
    static_cast<void>(data.SetAsText(value, to, type));
    return;
  }
  Text text(value);
  DBData::TranslateToLocale(text, from, to, type);
  static_cast<void>(data.SetAsText(text, to, type));
}

}  // namespace

bool DBValueListIter::Read(std::unique_ptr<Found> const& from, std::uint32_t place, DBData* primary,
                           DBData* secondary, DBData* display) {
  if (!from) return false;
  if (!from->reader.Get(place, from->value)) {
    if (place < from->GetData().GetCount()) mStatus = kErrorReadWrite;  // it has the value, which is lost
    return false;
  }
  DBValueListData::Value const& value = from->value;
  Locale const& stored = from->GetData().GetPrimaryOrder().GetLocale();
  Locale const& storedSecond = from->GetData().GetSecondaryOrder().GetLocale();
  if (primary) SetValue(*primary, value.primary, mType, stored, mLocale);
  if (secondary) SetValue(*secondary, value.secondary, mSecondaryType, storedSecond, mLocale);
  if (!display) return true;
  bool const showsSecond = mHasSecondary && !value.secondary.empty();
  if (!showsSecond && !mShowsOnlySecondary) {
    SetValue(*display, value.primary, mType, stored, mLocale);
    return true;
  }
  unistring shown;
  DBTempDataPtr part;
  if (!mShowsOnlySecondary) {
    SetValue(*part, value.primary, mType, stored, mLocale);
    shown = part->GetAsText().AsUnistring() + mSeparator;
  }
  SetValue(*part, value.secondary, mSecondaryType, storedSecond, mLocale);
  shown += part->GetAsText().View();
  static_cast<void>(display->SetAsText(shown, mLocale));
  return true;
}

bool DBValueListIter::GetNext(DBData& display, DBData& primary) {
  return Generate() && Read(mAll, mNext, &primary, nullptr, &display) && ++mNext;
}
bool DBValueListIter::GetNextBoth(DBData& primary, DBData& secondary) {
  return Generate() && Read(mAll, mNext, &primary, &secondary, nullptr) && ++mNext;
}
bool DBValueListIter::GetNextPrimary(DBData& primary) {
  return Generate() && Read(mAll, mNext, &primary, nullptr, nullptr) && ++mNext;
}
bool DBValueListIter::GetNextFull(DBData& display) {
  return Generate() && Read(mAll, mNext, nullptr, nullptr, &display) && ++mNext;
}

std::uint32_t DBValueListIter::GetSavedCount() { return Generate() ? mAll->GetData().GetCount() : 0; }
std::uint64_t DBValueListIter::GetDataSerialNumber() {
  return Generate() ? mAll->GetData().GetSerialNumber() : 0;
}
bool DBValueListIter::GetPrimaryValue(std::uint32_t place, DBData& primary) {
  return Generate() && Read(mAll, place, &primary, nullptr, nullptr);
}
bool DBValueListIter::GetValue(std::uint32_t place, DBData& display) {
  return Generate() && Read(mAll, place, nullptr, nullptr, &display);
}
bool DBValueListIter::GetFullValue(Text const& primary, DBData& display) {
  std::int64_t const place = FindValue(primary);
  return place >= 0 && GetValue(static_cast<std::uint32_t>(place), display);
}

// --- Finding -----------------------------------------------------------------------------------------------

namespace {

// The first value of a text, as the file writes it.
unistring GetFirstValue(Text const& text, DBDataType type, Locale const& from, Locale const& to) {
  TextIterator value(text.View(), from);
  if (!value.GetNextValue()) return {};
  if (type == kDataText || from.Equivalent(to)) return value.GetValue();
  Text translated(value.GetValue());
  DBData::TranslateToLocale(translated, from, to, type);
  return translated.AsUnistring();
}

}  // namespace

std::int64_t DBValueListIter::FindValue(Text const& text) {
  if (!Generate()) return -1;
  unistring const value = GetFirstValue(text, mType, mLocale, mAll->GetData().GetPrimaryOrder().GetLocale());
  return DBValueListData::Find(mAll->reader, value);
}

bool DBValueListIter::IsValuePresent(Text const& text) {
  bool found = false;
  if (mAll || mStatus != 0 || !mSource) {
    found = FindValue(text) >= 0;
  } else {
    AskSource([&] {
      return mSource->Has(GetFirstValue(text, mType, mLocale, mSource->GetPrimaryOrder().GetLocale()), found);
    });
    found = found && mStatus == 0;
  }
  // The engine compares what is entered with all values, also with those that don't come to a guest.
  bool const mayBeHidden = !found && mSource && !mIsRelated && DBSessionInfo::Get().hasAccessOverride;
  if (!mayBeHidden || !DBFieldValues::sIsHiddenValue) return found;
  return DBFieldValues::sIsHiddenValue(
      *mSource, GetFirstValue(text, mType, mLocale, mSource->GetPrimaryOrder().GetLocale()));
}

std::uint32_t DBValueListIter::FindPrefix(Text const& text) {
  std::uint32_t const count = GetSavedCount();
  if (count == 0) return kNowhere;
  DBValueListData const& data = mAll->GetData();
  unistring const typed =
      GetFirstValue(text, data.GetOrder().GetType(), mLocale, data.GetOrder().GetLocale());
  DBTypedBeginning const beginning(data.GetOrder(), typed);
  if (!data.IsShownAsTyped())
    return std::min(DBValueListData::FindBeginning(mAll->reader, beginning), count - 1);
  for (std::uint32_t place = 0; mAll->reader.Get(place, mAll->value); ++place) {
    if (beginning.Compare(mAll->value.primary) == 0) return place;
  }
  return count - 1;
}

std::uint32_t DBValueListIter::GetPrefixMatchLength(Text const& typed, Text const& value) const {
  if (mIsCustom) return std::min(typed.GetLength(), value.GetLength());
  Locale::Type const language = mSource ? mSource->GetPrimaryOrder().GetLanguage() : mLocale.GetType();
  return static_cast<std::uint32_t>(CollationPattern(language, typed.View()).Match(value.View(), 0));
}

bool DBValueListIter::FindSubset(Text const& text, std::uint32_t most, bool* more) {
  mIsSubset = false;
  mSome.reset();
  mPlaces.clear();
  mFirstInSubset = mSubsetSize = mNextInSubset = 0;
  bool hasMore = false;
  if (more) *more = false;
  if (mStatus != 0 || (text.IsEmpty() && most == 0)) return false;
  if (!mAll && mSource && mSource->IsInIndexOrder()) {
    RefCountedObjPtr<DBValueListData> data;
    AskSource([&] {
      unistring const typed = GetFirstValue(text, mType, mLocale, mSource->GetPrimaryOrder().GetLocale());
      return Gather([&](Task& task) { return mSource->GenerateSome(data, task, typed, most, hasMore); });
    });
    if (mStatus != 0) return false;
    mSome = std::make_unique<Found>(data);
    mSubsetSize = data->GetCount();
  } else if (Generate()) {
    DBValueListData const& data = mAll->GetData();
    DBValueOrder const& order = data.GetOrder();
    DBTypedBeginning const beginning(order, GetFirstValue(text, order.GetType(), mLocale, order.GetLocale()));
    if (data.IsShownAsTyped()) {
      for (std::uint32_t place = 0; !hasMore && mAll->reader.Get(place, mAll->value); ++place) {
        if (beginning.Compare(mAll->value.primary) != 0) continue;
        hasMore = most != 0 && mPlaces.size() == most;
        if (!hasMore) mPlaces.push_back(place);
      }
      mSubsetSize = static_cast<std::uint32_t>(mPlaces.size());
    } else {
      mFirstInSubset = DBValueListData::FindBeginning(mAll->reader, beginning);
      mSubsetSize = DBValueListData::FindEnd(mAll->reader, beginning) - mFirstInSubset;
      hasMore = most != 0 && mSubsetSize > most;
      if (hasMore) mSubsetSize = most;
    }
  }
  mIsSubset = true;
  if (more) *more = hasMore;
  return mSubsetSize > 0;
}

std::uint32_t DBValueListIter::GetSubsetSize() { return mIsSubset ? mSubsetSize : GetSavedCount(); }

bool DBValueListIter::ReadInSubset(std::uint32_t place, DBData* primary, DBData* display) {
  if (!mIsSubset) return Generate() && Read(mAll, place, primary, nullptr, display);
  if (place >= mSubsetSize) return false;
  if (mSome) return Read(mSome, place, primary, nullptr, display);
  return Read(mAll, mPlaces.empty() ? mFirstInSubset + place : mPlaces[place], primary, nullptr, display);
}

bool DBValueListIter::GetNextFromSubset(DBData& display, DBData& primary) {
  return ReadInSubset(mNextInSubset, &primary, &display) && ++mNextInSubset;
}
bool DBValueListIter::GetNextPrimaryFromSubset(DBData& primary) {
  return ReadInSubset(mNextInSubset, &primary, nullptr) && ++mNextInSubset;
}
bool DBValueListIter::GetNextFullFromSubset(DBData& display) {
  return ReadInSubset(mNextInSubset, nullptr, &display) && ++mNextInSubset;
}
bool DBValueListIter::GetPrimaryValueFromSubset(std::uint32_t place, DBData& primary) {
  return ReadInSubset(place, &primary, nullptr);
}
bool DBValueListIter::GetValueFromSubset(std::uint32_t place, DBData& display) {
  return ReadInSubset(place, nullptr, &display);
}

int DBValueListIter::PrefixCompare(Text const& text, DBData const& value, DBDataType type,
                                   Locale const& locale) {
  DBValueOrder const order(type, locale.GetType(), locale);
  int const result =
      DBTypedBeginning(order, GetFirstValue(text, type, locale, locale)).Compare(value.GetAsText().View());
  return result == 0 ? 0 : result < 0 ? 1 : -1;
}

std::int64_t DBValueListIter::AdjustOffsetForSubset(std::int64_t place) {
  if (!mIsSubset) return place;
  DBTempDataPtr value;
  if (place < 0 || !GetPrimaryValueFromSubset(static_cast<std::uint32_t>(place), *value)) return -1;
  if (mSome) return FindValue(value->GetAsText());
  return mPlaces.empty() ? place + mFirstInSubset : mPlaces[static_cast<std::size_t>(place)];
}

std::int64_t DBValueListIter::FindValueInSubset(Text const& text) {
  if (!mIsSubset) return FindValue(text);
  if (mSome)
    return DBValueListData::Find(
        mSome->reader, GetFirstValue(text, mType, mLocale, mSome->GetData().GetPrimaryOrder().GetLocale()));
  std::int64_t const place = FindValue(text);
  if (place < 0) return -1;
  if (!mPlaces.empty()) {
    auto const found = std::find(mPlaces.begin(), mPlaces.end(), static_cast<std::uint32_t>(place));
    return found != mPlaces.end() ? found - mPlaces.begin() : std::int64_t{-1};
  }
  std::int64_t const inSubset = place - mFirstInSubset;
  return inSubset >= 0 && inSubset < mSubsetSize ? inSubset : std::int64_t{-1};
}

}  // namespace Velmar
