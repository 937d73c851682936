#include <algorithm>

#include "DBField.h"
#include "DBFileUser.h"
#include "DBFind.h"
#include "DBMetaTree.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFinderByRows.h"

namespace Velmar {

// A text pattern is matched with the values themselves. What can be said of the keys of all values that match
// goes in front of it as optional finders: an index then leaves few rows to be read. They may let others
// pass, but must never keep one back that matches.

namespace {

constexpr std::uint8_t kBothEnds = DBFinder::kIncludeBegin | DBFinder::kIncludeEnd;

using Finder = std::unique_ptr<DBFinder>;

// What an optional finder takes from the one that it helps.
Finder MakeHelper(DBFinder const& pattern, DBFinder::FindKind kind, DBFindScope scope, std::uint8_t options) {
  auto helper = std::make_unique<DBFinder>(pattern.GetFieldSpec(), kind);
  helper->SetScope(scope);
  helper->SetOptions(
      static_cast<std::uint8_t>(DBFinder::kIsOptional | options |
                                (pattern.GetOptions() & (DBFinder::kRelaxedMatch | DBFinder::kUnstored))));
  return helper;
}

class PatternHelpers {
public:
  PatternHelpers(DBFindRow& row, DBField const& field, DBFinder const& pattern)
      : mRow(row), mRules(Locale::FixedInternationals(field.GetIndexLanguage())), mPattern(pattern) {}

  void Add() {
    if (mPattern.GetRegexTypes().size() == 1 && AddLines()) return;
    bool hasHelper = AddPrefix();
    if (mPattern.GetScope() != kFindWord) hasHelper |= AddWords();
    if (!hasHelper) AddFragment();
  }

private:
  DBFindScope GetKeyScope() const { return mPattern.GetScope() == kFindWord ? kFindWord : kFindValue; }

  // Of letters without their accents; false when they have no key.
  bool MakeKey(HBKey<220>& key, std::u16string_view text) const {
    TextIterator iterator(text, mRules);
    if (!iterator.GetNextValue() || iterator.GetValueView().empty()) return false;
    DBMetaTree::MakeSortIndexKey(key, iterator, kDataText, &mRules, DBMetaTree::kIndexValue, false, 1);
    return !(key == DBMetaTree::KInvalidEntry) && !(key == DBMetaTree::KNullEntry);
  }
  bool AddBeginning(std::u16string_view text, DBFindScope scope) {
    HBKey<220> key;
    if (!MakeKey(key, text)) return false;
    Finder helper = MakeHelper(mPattern, DBFinder::kIndexRange, scope, kBothEnds);
    helper->SetBeginKey(key);
    DBFindRow::EndPrefix(key);
    helper->SetEndKey(key);
    mRow.OnlyAdd(std::move(helper));
    return true;
  }
  // Each line of a whole text is a value, whose beginning is all of it. Its words say less: where a record has invisible signs in
  // them, they are others.
  bool AddLines() {
    bool hasAny = false;
    for (DBFindOperand const& whole : mPattern.GetRegexLiterals()) {
      for (TextIterator lines(whole.GetText(), mRules); lines.GetNextValue();)
        hasAny |= AddBeginning(lines.GetValueView(), GetKeyScope());
    }
    return hasAny;
  }
  // What the pattern begins with, all that is compared begins with.
  bool AddPrefix() {
    return mPattern.GetRegexTypes()[0] == kRegexLiteral &&
           AddBeginning(mPattern.GetRegexLiterals()[0].GetText(), GetKeyScope());
  }
  // A word behind a space, or at a word's begin, is the beginning of a word of the value.
  bool AddWords() {
    bool hasAny = false;
    std::size_t number = 0;
    std::vector<DBRegexType> const& types = mPattern.GetRegexTypes();
    for (std::size_t i = 0; i < types.size(); ++i) {
      if (types[i] != kRegexLiteral) continue;
      std::u16string_view const text = mPattern.GetRegexLiterals()[number++].GetText();
      bool const isAtWord = i > 0 && types[i - 1] == kRegexWordBoundary;
      std::size_t begin = 0;
      std::size_t end = 0;
      for (std::size_t from = 0; Unicode::FindWord(text, from, begin, end); from = end) {
        bool const begins = begin == 0 ? isAtWord : text[begin - 1] == u' ' || text[begin - 1] == u'\r';
        bool const isPlain = std::all_of(text.begin() + static_cast<std::ptrdiff_t>(begin),
                                         text.begin() + static_cast<std::ptrdiff_t>(end), [](char16_t c) {
                                           return Unicode::GetWordBreakClass(c) == Unicode::kWordLetter;
                                         });
        if (begins && isPlain) hasAny |= AddBeginning(text.substr(begin, end - begin), kFindWord);
      }
    }
    return hasAny;
  }
  // The longest line of a literal stands somewhere within a key.
  void AddFragment() {
    std::u16string_view longest;
    for (DBFindOperand const& literal : mPattern.GetRegexLiterals()) {
      for (TextIterator lines(literal.GetText(), mRules); lines.GetNextValue();) {
        if (lines.GetValueView().size() > longest.size()) longest = lines.GetValueView();
      }
    }
    HBKey<220> key;
    if (!MakeKey(key, longest)) return;
    DBMetaTree::ConvertToIndexKeyFragment(key);
    Finder helper = MakeHelper(mPattern, DBFinder::kIndexScan, GetKeyScope(), DBFinder::kIncludeTooLong);
    helper->SetBeginKey(key);
    mRow.OnlyAdd(std::move(helper));
  }

  DBFindRow& mRow;
  International const& mRules;
  DBFinder const& mPattern;
};

// A pattern for words becomes one for values unless all its text may stand in one word.
void ChooseScope(DBFinder& finder, International const& rules) {
  unistring all;
  for (DBFindOperand const& literal : finder.GetRegexLiterals()) all += literal.GetText().View();
  if (all.empty()) return;
  DBFindScope scope = finder.GetScope();
  TextIterator iterator(all, rules);
  iterator.GetNextValue();
  if (scope == kFindWord) {
    bool const isWord =
        iterator.GetNextWord() && iterator.GetWordView().size() == iterator.GetValueView().size();
    if (!isWord) scope = kFindValue;
  }
  if (all.find(u'\r') != unistring::npos) scope = kFindRepetition;
  if (scope == finder.GetScope()) return;
  if (finder.GetScope() == kFindWord) {
    finder.UpgradeFromWordScope();
  } else if (finder.IsSimple()) {
    finder.AddStarToFront();
    finder.AddStarToEnd();
  }
  finder.SetScope(scope);
}

// 12## finds 1200 to 1299.
bool MakeDigitRange(DBFinder& finder, DBField const& field) {
  std::vector<DBRegexType> const& types = finder.GetRegexTypes();
  bool const isNumber =
      types.size() > 1 && types[0] == kRegexLiteral &&
      std::all_of(types.begin() + 1, types.end(), [](DBRegexType type) { return type == kRegexOneDigit; });
  if (!isNumber) return false;
  TextBuffer low(finder.GetRegexLiterals()[0].GetText());
  TextBuffer high(low);
  for (std::size_t i = 1; i < types.size(); ++i) {
    low.Append(u'0');
    high.Append(u'9');
  }
  HBKey<220> from;
  HBKey<220> to;
  DBMetaTree::MakeIndexKey(from, low, field);
  DBMetaTree::MakeIndexKey(to, high, field);
  if (from == DBMetaTree::KInvalidEntry || to == DBMetaTree::KInvalidEntry) return false;
  bool const isBelowZero = from.Compare(to) > 0;
  finder.SetBeginKey(isBelowZero ? to : from);
  finder.SetEndKey(isBelowZero ? from : to);
  finder.AddOptions(kBothEnds);
  finder.SetKind(DBFinder::kIndexRange);
  return true;
}

}  // namespace

// Behind all keys that begin with this one, where it has room for that.
void DBFindRow::EndPrefix(HBKey<220>& key) noexcept {
  constexpr unsigned char kBehindAll[] = {2, 0xFF, 0xFE};
  if (key.Length() + 2 <= 220) key.ConjoinData(kBehindAll);
}

// A pattern that an index can answer alone becomes a search in it. With a key that was cut it stays, and the
// index only helps.
bool DBFindRow::MakeIndexFinder(DBField const& field, DBFinder& finder) {
  std::vector<DBRegexType> const& types = finder.GetRegexTypes();
  bool const isText = field.GetDataType() == kDataText;
  bool const isPrefix = types.size() == 2 && types[1] == kRegexAnyChars && isText;
  if (finder.GetScope() == kFindRepetition || types[0] != kRegexLiteral || (types.size() != 1 && !isPrefix) ||
      finder.GetRegexLiterals()[0].IsQuoted() || (!isText && finder.HasOptions(DBFinder::kRelaxedMatch)))
    return false;
  TextBuffer const& literal = finder.GetRegexLiterals()[0].GetText();
  HBKey<220> key;
  if (isPrefix) {
    DBMetaTree::MakeLevelOneIndexKey(key, literal, field);
  } else {
    DBMetaTree::MakeIndexKey(key, literal, field);
  }
  if (key == DBMetaTree::KNullEntry) return false;
  if (key == DBMetaTree::KInvalidEntry) {
    // Digits of other scripts are no number, and match one all the same.
    std::u16string_view const text = literal;
    if (isText || std::any_of(text.begin(), text.end(), Unicode::IsNumber)) return false;
    Finder helper = MakeHelper(finder, DBFinder::kIndexMatch, kFindValue, 0);
    helper->SetBeginKey(key);
    OnlyAdd(std::move(helper));
    return false;
  }
  if (DBFinderByRows::MayBeCut(key)) return false;
  finder.SetBeginKey(key);
  if (!isPrefix) {
    finder.SetKind(DBFinder::kIndexMatch);
    return true;
  }
  EndPrefix(key);
  finder.SetEndKey(key);
  finder.AddOptions(DBFinder::kIncludeBegin);
  finder.SetKind(DBFinder::kIndexRange);
  return true;
}

void DBFindRow::Add(DBField const& field, std::unique_ptr<DBFinder> finder) {
  bool const isText = field.GetDataType() == kDataText;
  bool const isUnstored = field.HasOptions(DBField::kUnstored);
  if (isUnstored) finder->AddOptions(DBFinder::kUnstored);
  if (finder->GetKind() != DBFinder::kMatch) return OnlyAdd(std::move(finder));
  if (finder->GetRegexTypes().empty()) return;
  International const& rules = isText ? Locale::FixedInternationals(field.GetIndexLanguage())
                                      : field.GetFileUser().GetLocale().international();
  for (DBFindOperand& literal : finder->GetRegexLiterals()) {
    if (isText && rules.GetType() == Locale::kExact) literal.SetQuoted(false);
    if (finder->HasOptions(DBFinder::kRelaxedMatch)) literal.GetText().RelaxText(rules);
  }
  if (isText && finder->GetScope() != kFindRepetition) ChooseScope(*finder, rules);
  if (finder->HasOptions(DBFinder::kRelaxedMatch)) {
    for (DBRegexType& type : finder->GetRegexTypes()) {
      if (type == kRegexOneChar || type == kRegexWordChar) type = kRegexOptionalChar;
    }
  }
  bool const isAnswered = MakeIndexFinder(field, *finder) ||
                          (field.GetDataType() == kDataNumber && MakeDigitRange(*finder, field));
  if (!isAnswered && isText && !isUnstored) PatternHelpers(*this, field, *finder).Add();
  OnlyAdd(std::move(finder));
}

}  // namespace Velmar
