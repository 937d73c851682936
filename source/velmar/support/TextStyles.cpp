/*
 * Keeps the styles of a Text as two sorted lists of runs, one for characters and one for
 * paragraphs, and brings them along as the units change. Edits go through ReplaceRuns or
 * AppendRuns, which work out the new runs for the touched place; the setters change runs freely
 * and then leave it to DropEmptyStyles to join and trim them. A text without runs holds no Styles
 * object at all, so a null mStyles means that everything has the default style. Units may still be
 * waiting in a stream, which LoadUpTo reads on demand; until then the length promised by the
 * stream bounds the runs. The rest turns runs into CSS or SVG markup and writes them to files or
 * reads them back.
 */
#include <algorithm>
#include <iterator>
#include <new>
#include <utility>

#include "support/Digits.h"
#include "support/Fonts.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

// Styles in files, and never to change. Numbers are big-endian: u8 version 1, u32 count of runs, then for each
//
//   characters   u32 start, u8 mask, u16 font, u16 size, u32 color, u16 faces, u16 faces that count
//   paragraphs   u32 start, u8 alignment, i32 first, left and right indent and line spacing,
//                u8 n, n x (i32, u8) tabs
//
// A text whose third character on is bold: 01 00000001 | 00000002 00 0000 000C 000000FF 0100 0100.

namespace {

constexpr std::uint8_t kVersion = 1;

// A run begins at its start and ends where the next one begins; before the first one the text has its default
// style. Neighbours differ, so that a text has runs only when it needs them.
template <class Style>
struct Run {
  std::uint32_t start;
  Style style;
};
template <class Style>
using Runs = std::vector<Run<Style>>;

// Drops the runs without an end of their own: those at `limit` and behind, and those that change nothing.
template <class Style>
void JoinRuns(Runs<Style>& runs, std::uint64_t limit) {
  // Works in place and needs runs sorted by start. Of several with one start the last wins, as it
  // would have overridden the others. With limit 9, {0 default, 3 bold, 3 italic, 5 italic}
  // becomes {3 italic}: the first equals the default, the second is overridden, and the last
  // repeats its neighbour.
  std::size_t kept = 0;
  for (std::size_t i = 0; i < runs.size() && runs[i].start < limit; ++i) {
    if (i + 1 < runs.size() && runs[i + 1].start == runs[i].start) continue;
    if (runs[i].style == (kept ? runs[kept - 1].style : Style())) continue;
    // A run is not moved onto itself, since that could lose the tab stops that its style owns.
    if (kept != i) runs[kept] = std::move(runs[i]);
    ++kept;
  }
  runs.erase(runs.begin() + static_cast<std::ptrdiff_t>(kept), runs.end());
}

// The search finds the first run that begins behind the position, so the one before it is in force
// there. With none before it, the default style applies.
template <class Style>
Style GetStyle(Runs<Style> const& runs, std::uint32_t position) {
  auto const after = std::upper_bound(runs.begin(), runs.end(), position,
                                      [](std::uint32_t at, auto const& run) { return at < run.start; });
  return after == runs.begin() ? Style() : std::prev(after)->style;
}

// Follows a range of units that were replaced. With `incoming` the new units bring these runs, counted from
// the range's start; without it they look like those that they replace, or like the unit before them.
template <class Style>
void ReplaceRuns(Runs<Style>& runs, std::uint32_t start, std::uint32_t count, std::uint32_t newCount,
                 Runs<Style> const* incoming, std::uint64_t limit) {
  if (runs.empty() && (!incoming || incoming->empty())) return;
  // The start and count are in the old text, while `limit` belongs to the new one, so this runs
  // after the units have changed.
  std::uint32_t const end = start + count;
  auto const first = std::lower_bound(runs.begin(), runs.end(), start,
                                      [](auto const& run, std::uint32_t at) { return run.start < at; });
  // A run that begins exactly at the end of the range is taken out too. Its style survives as
  // `after` and is put back at the new end, unless the units before it already have that style.
  auto const last = std::upper_bound(first, runs.end(), end,
                                     [](std::uint32_t at, auto const& run) { return at < run.start; });
  Style const before = first == runs.begin() ? Style() : std::prev(first)->style;
  Style const after = last == runs.begin() ? Style() : std::prev(last)->style;
  Style current = before;
  Runs<Style> middle;
  // Positions must come in ascending order. Comparing with `current` keeps neighbours different,
  // and the limit keeps a run from beginning where no unit is left.
  auto const put = [&](std::uint32_t at, Style const& style) {
    if (at >= limit || style == current) return;
    middle.push_back({at, style});
    current = style;
  };
  if (newCount != 0 && incoming) {
    // Incoming runs that don't begin at 0 mean default units up to the first one, so the style
    // before the range must be ended here.
    if (incoming->empty() || incoming->front().start != 0) put(start, Style());
    for (auto const& run : *incoming) put(start + run.start, run.style);
  } else if (newCount != 0) {
    bool const beginsRun = first != runs.end() && first->start == start;
    // Units put in front of a run without replacing any take the style before them. Only at the
    // very start, with nothing before them, do they take the style of the run that begins there.
    put(start, beginsRun && (count != 0 || start == 0) ? first->style : before);
  }
  // Gives the units behind the range their old style again. With {2 bold, 5 default} in ten units,
  // replacing four units at 3 by one leaves `before` bold and `after` default, so the runs become
  // {2 bold, 4 default}.
  put(start + newCount, after);

  // Must come before the erasing, which makes `last` invalid. These runs begin behind the old end,
  // so subtracting `count` first can't go below zero.
  for (auto run = last; run != runs.end(); ++run) run->start = run->start - count + newCount;
  if (first == last && middle.empty()) return;
  auto const at = runs.erase(first, last);
  runs.insert(at, std::make_move_iterator(middle.begin()), std::make_move_iterator(middle.end()));
}

// Those of a part of another text, for units that came to the end.
template <class Style>
void AppendRuns(Runs<Style>& runs, std::uint32_t end, Runs<Style> const& from, std::uint32_t start,
                std::size_t count) {
  auto const put = [&](std::uint32_t at, Style const& style) {
    // A paragraph run may already stand at the old end of the text, where no unit was yet. The
    // style of the arriving units takes its place.
    if (!runs.empty() && runs.back().start == at) runs.pop_back();
    if (!(style == (runs.empty() ? Style() : runs.back().style))) runs.push_back({at, style});
  };
  auto run = std::upper_bound(from.begin(), from.end(), start,
                              [](std::uint32_t at, auto const& other) { return at < other.start; });
  // The part may begin in the middle of a run, so the style in force at `start` comes first, even
  // when it is the default, which then ends the style of the text before it. From {0 bold, 4
  // default}, five units from 2 on, appended at 10, give bold at 10 and default at 12.
  put(end, run == from.begin() ? Style() : std::prev(run)->style);
  for (; run != from.end() && run->start - start < count; ++run) put(end + run->start - start, run->style);
}

}  // namespace

struct Text::Styles {
  Runs<BaseCharacterStyle> characters;
  Runs<ParagraphStyle> paragraphs;
};

// --- Characters --------------------------------------------------------------------------------------------

Text::Text() noexcept = default;

Text::Text(std::u16string_view text) : TextBuffer(text) {}

// Defined here, where Styles is a complete type, because the unique_ptr to it must be able to
// delete it.
Text::~Text() = default;

// The base is initialised first, so View has run on `other` before its flags and styles are read;
// loading may change both. The stream isn't copied.
Text::Text(Text const& other)
    : TextBuffer(other.View()), mIsSingleByte(other.mIsSingleByte), mIsDamaged(other.mIsDamaged) {
  if (other.mStyles) mStyles = std::make_unique<Styles>(*other.mStyles);
}

// Starts as an empty text and swaps with `other` through the assignment below.
Text::Text(Text&& other) noexcept { *this = std::move(other); }

Text& Text::operator=(Text const& other) {
  if (this == &other) return *this;
  // Copied before anything changes, since this may throw. A failure of Set becomes bad_alloc as
  // well, which SetStyled turns back into an error code.
  auto styles = other.mStyles ? std::make_unique<Styles>(*other.mStyles) : nullptr;
  if (TextBuffer::Set(other.View()) != 0) throw std::bad_alloc();
  mStyles = std::move(styles);
  mIsSingleByte = other.mIsSingleByte;
  mIsDamaged = other.mIsDamaged;
  return *this;
}

Text& Text::operator=(Text&& other) noexcept {
  if (this == &other) return *this;
  Swap(other);
  std::swap(mStyles, other.mStyles);
  std::swap(mStream, other.mStream);
  std::swap(mIsSingleByte, other.mIsSingleByte);
  std::swap(mIsDamaged, other.mIsDamaged);
  // After the swaps `other` holds what this text had, and lets go of it here.
  other.Reset();
  return *this;
}

int Text::Reset() {
  mStyles.reset();
  mStream.reset();
  mIsSingleByte = false;
  mIsDamaged = false;
  return TextBuffer::Reset();
}

void Text::Reset(RefCountedObjPtr<IUnicodeStreamShim> stream) {
  Reset();
  // Set after Reset has cleared the old state, and before the move empties `stream`. A null stream
  // just leaves an empty text.
  mIsPending = static_cast<bool>(stream);
  mStream = std::move(stream);
}

Error Text::FullyLoadFromStream() {
  // Called for its effect alone: whether loading went well is known only from the flag, which
  // LoadUpTo sets.
  View();
  return mIsDamaged ? kErrorOutOfMemory : 0;
}

// Lets styles be checked against the final length without reading any characters.
std::uint64_t Text::GetPromisedLength() const noexcept {
  return mIsPending ? mStream->SizeOf() : GetLength();
}

// Reads blocks until the unit at `position` is there or the stream ends, so usually more arrives
// than was asked for. With full blocks, position 1500 in an unread text loads 2048 units. No
// exception leaves it: a failure ends the loading, keeps what has arrived and marks the text as
// damaged.
void Text::LoadUpTo(std::uint32_t position) const noexcept {
  // Asking for characters changes nothing that a caller can see.
  Text& self = const_cast<Text&>(*this);
  try {
    std::uint64_t const promised = mStream->SizeOf();
    // The reserve is capped at 65536 units, whatever length the stream claims; beyond that the
    // buffer grows with what really arrives.
    if (GetLoadedLength() == 0)
      self.Reserve(static_cast<std::uint32_t>(std::min<std::uint64_t>(promised, 65536)));
    char16_t units[1024];
    while (mIsPending && position >= GetLoadedLength()) {
      std::size_t const count = mStream->Read(units, std::size(units));
      self.AppendLoaded({units, count});
      // Only an empty read counts as the end. A text whose units have all arrived therefore stays
      // pending until something asks for a position behind them.
      if (count != 0) continue;
      self.mIsPending = false;
      self.mIsDamaged = GetLoadedLength() != promised;
    }
  } catch (...) {
    self.mIsPending = false;
    self.mIsDamaged = true;
  }
  if (mIsPending) return;
  self.mStream.reset();
  // Runs were accepted up to the promised length. When loading failed, those behind the units that
  // really came must go; since nothing is pending any more, the real length now counts.
  if (mIsDamaged) self.DropEmptyStyles();
}

int Text::SetStyled(Text const& text) {
  try {
    *this = text;
  } catch (std::bad_alloc const&) {
    return kErrorOutOfMemory;
  }
  return 0;
}

int Text::ReplaceStyled(std::uint32_t start, std::uint32_t count, Text const& text) {
  // Inserting a text into itself works on a copy, since both its units and its runs change
  // underway.
  if (&text == this) return ReplaceStyled(start, count, Text(text));
  if (!mStyles && !text.mStyles) return Replace(start, count, text.View());
  std::uint32_t const length = GetLength();
  if (start > length) return 0;
  count = std::min(count, length - start);
  // While mStyles is null, RangeReplaced returns at once, so the runs keep their old positions
  // until they are adjusted below together with the incoming ones.
  std::unique_ptr<Styles> styles = std::move(mStyles);  // the units alone first
  if (int const error = Replace(start, count, text.View())) {
    // The units were not replaced, so the old runs still fit.
    mStyles = std::move(styles);
    return error;
  }
  static Styles const kNone;
  mStyles = std::move(styles);
  // A source without styles counts as one with empty lists, not as null: its characters arrive in
  // the default style instead of taking on that of their surroundings.
  Styles const& incoming = text.mStyles ? *text.mStyles : kNone;
  std::uint32_t const newCount = text.GetLength();
  ReplaceRuns(GetStyles().characters, start, count, newCount, &incoming.characters, GetLength());
  // A piece without paragraph styles joins the paragraph that it comes into.
  ReplaceRuns(GetStyles().paragraphs, start, count, newCount,
              incoming.paragraphs.empty() ? nullptr : &incoming.paragraphs, GetLength() + std::uint64_t{1});
  if (mStyles->characters.empty() && mStyles->paragraphs.empty()) mStyles.reset();
  return 0;
}

int Text::Append(Text const& text, std::uint32_t start, std::uint32_t count) {
  // The view below points into the source, whose buffer may move when it grows, so appending a
  // text to itself needs a copy.
  if (&text == this) return Append(Text(text), start, count);
  std::uint32_t const end = GetLength();
  // substr throws for a start behind the end, but cuts a count that is too large by itself.
  start = std::min(start, text.GetLength());
  std::u16string_view const units = text.View().substr(start, count);
  if (int const error = TextBuffer::Append(units)) return error;
  if ((!mStyles && !text.mStyles) || units.empty()) return 0;
  static Styles const kNone;
  Styles const& from = text.mStyles ? *text.mStyles : kNone;
  AppendRuns(GetStyles().characters, end, from.characters, start, units.size());
  AppendRuns(GetStyles().paragraphs, end, from.paragraphs, start, units.size());
  if (mStyles->characters.empty() && mStyles->paragraphs.empty()) mStyles.reset();
  return 0;
}

// --- Styles ------------------------------------------------------------------------------------------------

Text::Styles& Text::GetStyles() {
  // Whoever calls this must afterwards drop the object again if both lists are empty, as null is
  // the one form of a text without styles.
  if (!mStyles) mStyles = std::make_unique<Styles>();
  return *mStyles;
}

void Text::DropEmptyStyles() noexcept {
  if (!mStyles) return;
  std::uint64_t const length = GetPromisedLength();
  JoinRuns(mStyles->characters, length);
  // A paragraph run may begin at the length itself, for an empty last paragraph; a character run
  // needs a unit to apply to. Hence the limits differ by one, here and elsewhere.
  JoinRuns(mStyles->paragraphs, length + 1);
  if (mStyles->characters.empty() && mStyles->paragraphs.empty()) mStyles.reset();
}

// Must be called with the units already changed, since GetLength has to give the new length. The
// template arguments are spelled out because a style can't be deduced from nullptr.
void Text::RangeReplaced(std::uint32_t start, std::uint32_t count, std::uint32_t newCount) {
  if (!mStyles) return;
  ReplaceRuns<BaseCharacterStyle>(mStyles->characters, start, count, newCount, nullptr, GetLength());
  ReplaceRuns<ParagraphStyle>(mStyles->paragraphs, start, count, newCount, nullptr,
                              GetLength() + std::uint64_t{1});
  if (mStyles->characters.empty() && mStyles->paragraphs.empty()) mStyles.reset();
}

// `places` gives the new position for each old one. It needs an entry for every start of a run,
// and must never descend, or the runs would lose their order. The text must have styles. Runs that
// fall onto one place are joined, and the last wins: with 3 and 4 both going to 3, the run from 4
// stays.
void Text::UnitsMoved(std::vector<std::uint32_t> const& places) {
  auto const move = [&](auto& runs) {
    for (auto& run : runs) run.start = places[run.start];
  };
  move(mStyles->characters);
  move(mStyles->paragraphs);
  DropEmptyStyles();
}

int Text::HasNonDefaultStyle() const noexcept {
  // Bit 1 stands for characters and bit 2 for paragraphs, so 3 means both.
  return mStyles ? (mStyles->characters.empty() ? 0 : 1) | (mStyles->paragraphs.empty() ? 0 : 2) : 0;
}

// Changes only the attributes that `style` names in its mask and facesThatCount. With `flag` 0
// they return to their defaults and no longer count as set. A negative count reaches to the end of
// the text.
void Text::SetStyle(BaseCharacterStyle const& style, int flag, std::uint32_t start, std::int64_t count) {
  std::uint32_t const length = GetLength();
  if (start >= length || count == 0) return;
  std::uint32_t const end =
      count < 0 || count > length - start ? length : start + static_cast<std::uint32_t>(count);
  Runs<BaseCharacterStyle>& runs = GetStyles().characters;
  // Splits the runs at both borders, so that the loop below can change whole runs without touching
  // units outside. Ten default units made bold from 2 for 3 units first get default runs at 2 and
  // 5; then only the one at 2 turns bold. A border at the very end of the text is dropped again
  // below.
  for (std::uint32_t const border : {start, end}) {
    auto const after = std::upper_bound(runs.begin(), runs.end(), border,
                                        [](std::uint32_t at, auto const& run) { return at < run.start; });
    if (after != runs.begin() && std::prev(after)->start == border) continue;
    runs.insert(after, {border, after == runs.begin() ? BaseCharacterStyle() : std::prev(after)->style});
  }
  BaseCharacterStyle const from = flag ? style : BaseCharacterStyle();
  std::uint16_t const faces = style.facesThatCount;
  for (auto& [begin, now] : runs) {
    if (begin < start || begin >= end) continue;
    if (style.mask & BaseCharacterStyle::kFont) now.font = from.font;
    if (style.mask & BaseCharacterStyle::kSize) now.size = from.size;
    if (style.mask & BaseCharacterStyle::kColor) now.color = from.color;
    now.mask = static_cast<std::uint8_t>((now.mask & ~style.mask) | (flag ? style.mask : 0));
    // A face that counts but is off differs from one that doesn't count: with `flag` set, a
    // counting face that is off in `style` is switched off here and still marked as counting.
    now.faces = static_cast<std::uint16_t>((now.faces & ~faces) | (from.faces & faces));
    now.facesThatCount = static_cast<std::uint16_t>((now.facesThatCount & ~faces) | (flag ? faces : 0));
  }
  DropEmptyStyles();
}

// Takes an attribute away only where a run has the very value given in `style`; other values stay.
// Runs that become equal are joined at the end.
void Text::RemoveStyle(BaseCharacterStyle const& style) {
  if (!mStyles) return;
  BaseCharacterStyle const defaults;
  for (auto& [begin, now] : mStyles->characters) {
    std::uint8_t const shared = now.mask & style.mask;
    auto const remove = [&, &now = now](std::uint8_t bit, auto BaseCharacterStyle::*member) {
      if (!(shared & bit) || now.*member != style.*member) return;
      now.*member = defaults.*member;
      now.mask = static_cast<std::uint8_t>(now.mask & ~bit);
    };
    remove(BaseCharacterStyle::kFont, &BaseCharacterStyle::font);
    remove(BaseCharacterStyle::kSize, &BaseCharacterStyle::size);
    remove(BaseCharacterStyle::kColor, &BaseCharacterStyle::color);

    // The letter cases are one attribute, unless all faces go.
    unsigned different = now.faces ^ style.faces;
    if (different & BaseCharacterStyle::kCaseFaces) different |= BaseCharacterStyle::kCaseFaces;
    if ((style.faces & BaseCharacterStyle::kAllFaces) == BaseCharacterStyle::kAllFaces) different = 0;
    // A face goes only if `style` counts it and both agree. With 0100 on and counting in both,
    // `different` is 0 and the bit is cleared from both fields; if the run has it off, the bit
    // differs and its facesThatCount stays.
    unsigned const kept = different | ~unsigned{style.facesThatCount};
    now.faces = static_cast<std::uint16_t>(now.faces & kept);
    now.facesThatCount = static_cast<std::uint16_t>(now.facesThatCount & kept);
  }
  DropEmptyStyles();
}

// The style holds up to the next paragraph run, which keeps its own. `start` may equal the length;
// a run further behind is dropped.
void Text::SetParagraphStyle(ParagraphStyle const& style, std::uint32_t start) {
  Runs<ParagraphStyle>& runs = GetStyles().paragraphs;
  auto const at =
      std::lower_bound(runs.begin(), runs.end(), start,
                       [](auto const& run, std::uint32_t position) { return run.start < position; });
  if (at != runs.end() && at->start == start) {
    at->style = style;
  } else {
    runs.insert(at, {start, style});
  }
  DropEmptyStyles();
}

BaseCharacterStyle Text::GetStyleAt(std::uint32_t position) const noexcept {
  // A position behind the end gets the style of the last run.
  return mStyles ? GetStyle(mStyles->characters, position) : BaseCharacterStyle();
}

void Text::ResetAllStyleBuffers() noexcept { mStyles.reset(); }

std::size_t Text::GetStyleEntryCount() const noexcept {
  return mStyles ? mStyles->characters.size() + mStyles->paragraphs.size() : 0;
}

// Paragraph styles are translated as well as character styles.
void Text::TranslateCharacterStyles(StyleTranslator& translator) {
  if (!mStyles) return;
  for (auto& run : mStyles->characters) translator.Translate(run.style);
  for (auto& run : mStyles->paragraphs) translator.Translate(run.style);
}

// --- For the screen ----------------------------------------------------------------------------------------

namespace {

void AppendEscaped(std::u16string& out, std::u16string_view text, bool breaks) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    char16_t const c = text[i];
    // A CR and LF pair gives one break: "a\r\nb" becomes a<br>b when `breaks` is set.
    if (c == u'\n' && i > 0 && text[i - 1] == u'\r') continue;
    switch (c) {
      case u'&':
        out += u"&amp;";
        break;
      case u'<':
        out += u"&lt;";
        break;
      case u'>':
        out += u"&gt;";
        break;
      case u'"':
        out += u"&quot;";
        break;
      case u'\r':
      case u'\n':
        out += breaks ? u"<br>" : u"\n";
        break;
      case u'\t':
        out += c;
        break;
      default:
        if (c >= 0x20) out += c;  // markup can't hold other controls
    }
  }
}

unistring GetDeclarations(BaseCharacterStyle const& style, FontMapper const& fonts, bool svg) {
  unistring css;
  auto const add = [&](std::u16string_view declaration) { css += declaration; };
  if (style.mask & BaseCharacterStyle::kFont) {
    unistring name = fonts.GetFamilyName(style.font);
    // The name stands between single quotes, which AppendEscaped doesn't replace. A quote would
    // end the string early and a backslash would escape what follows, so both are taken out first.
    std::erase_if(name, [](char16_t c) { return c == u'\'' || c == u'\\' || c < 0x20; });
    if (!name.empty()) {
      add(u"font-family: '");
      AppendEscaped(css, name, false);
      add(u"';");
    }
  }
  if (style.mask & BaseCharacterStyle::kSize) add(u"font-size: " + ToDigits(style.size) + u"px;");
  if (style.mask & BaseCharacterStyle::kColor) {
    unistring color = svg ? u"fill: #" : u"color: #";
    // Writes the upper 24 bits as six digits, from shift 28 down to 8, and leaves out the lowest
    // byte: 336699FF gives 336699.
    for (int shift = 28; shift >= 8; shift -= 4) color += u"0123456789ABCDEF"[style.color >> shift & 15];
    add(color + u";");
  }
  // A face that is on but doesn't count gives no declaration.
  std::uint16_t const faces = style.faces & style.facesThatCount;
  if (faces & BaseCharacterStyle::kBold) add(u"font-weight: bold;");
  if (faces & BaseCharacterStyle::kItalic) add(u"font-style: italic;");
  bool const underline = faces & (BaseCharacterStyle::kUnderline | BaseCharacterStyle::kWordUnderline |
                                  BaseCharacterStyle::kDoubleUnderline);
  bool const strike = faces & BaseCharacterStyle::kStrikethrough;
  // Both lines must share one declaration, since a second text-decoration in the same style would
  // override the first.
  if (underline || strike)
    add(strike ? (underline ? u"text-decoration: underline line-through;" : u"text-decoration: line-through;")
               : u"text-decoration: underline;");
  if (faces & BaseCharacterStyle::kSmallCaps) add(u"font-variant: small-caps;");
  if (faces & BaseCharacterStyle::kSuperscript) add(u"vertical-align: super;");
  if (faces & BaseCharacterStyle::kSubscript) add(u"vertical-align: sub;");
  if (faces & BaseCharacterStyle::kHighlight) add(u"background-color: yellow;");
  switch (faces & BaseCharacterStyle::kCaseFaces) {
    case BaseCharacterStyle::kUpper:
      add(u"text-transform: uppercase;");
      break;
    case BaseCharacterStyle::kLower:
      add(u"text-transform: lowercase;");
      break;
    case BaseCharacterStyle::kTitleCase:
      add(u"text-transform: capitalize;");
      break;
    default:
      break;
  }
  return css;
}

}  // namespace

// The parts follow each other without gaps and cover the whole text; none is empty, and an empty
// text gives no visit. Five units with one run {2 bold} give two default units, then three bold
// ones.
template <class Visit>
void Text::ForEachRun(Visit&& visit) const {
  std::uint32_t start = 0;
  BaseCharacterStyle style;
  if (mStyles) {
    for (auto const& run : mStyles->characters) {
      if (run.start > start) visit(View().substr(start, run.start - start), style);
      start = run.start;
      style = run.style;
    }
  }
  if (start < GetLength()) visit(View().substr(start), style);
}

// `extra` goes into the style attribute of every span as it stands, so it must consist of finished
// declarations without double quotes.
unistring Text::GetAsCSS(FontMapper const& fonts, std::u16string_view extra) const {
  unistring out;
  ForEachRun([&](std::u16string_view part, BaseCharacterStyle const& style) {
    out += u"<span style=\"" + GetDeclarations(style, fonts, false) + unistring(extra) + u"\">";
    AppendEscaped(out, part, true);
    out += u"</span>";
  });
  return out;
}

unistring Text::GetAsSVG(FontMapper const& fonts) const {
  unistring out = u"<text>";
  ForEachRun([&](std::u16string_view part, BaseCharacterStyle const& style) {
    out += u"<tspan style=\"" + GetDeclarations(style, fonts, true) + u"\">";
    // Line ends stay plain newlines here, as <br> is an element of HTML and not of SVG.
    AppendEscaped(out, part, false);
    out += u"</tspan>";
  });
  return out + u"</text>";
}

// --- In files ----------------------------------------------------------------------------------------------

void Text::SaveCharacterStyles(SwapOStream& stream) const {
  // A text without styles still writes a version and a count of 0, five bytes, so that the loader
  // finds a complete record.
  stream.Put(kVersion).Put(static_cast<std::uint32_t>(mStyles ? mStyles->characters.size() : 0));
  if (!mStyles) return;
  for (auto const& [start, style] : mStyles->characters) {
    // The order must match that in LoadCharacterStyles, field by field; nothing in the data names
    // the fields. Each run takes 17 bytes.
    stream.Put(start)
        .Put(style.mask)
        .Put(style.font)
        .Put(style.size)
        .Put(style.color)
        .Put(style.faces)
        .Put(style.facesThatCount);
  }
}

// False means another version or data that ended early; the styles that the text had then stay as
// they were. On success they are replaced as a whole.
bool Text::LoadCharacterStyles(SwapIStream& stream) {
  if (stream.Get<std::uint8_t>() != kVersion) return false;
  std::uint64_t const length = GetPromisedLength();
  Runs<BaseCharacterStyle> runs;
  // The check for failure ends the loop when the data runs out, however large the count claims to
  // be.
  for (std::uint32_t count = stream.Get<std::uint32_t>(); count > 0 && !stream.HasFailed(); --count) {
    Run<BaseCharacterStyle> run;
    stream.Get(run.start).Get(run.style.mask).Get(run.style.font).Get(run.style.size).Get(run.style.color);
    stream.Get(run.style.faces).Get(run.style.facesThatCount);
    // The searches rely on strictly ascending starts, so runs that break the order or lie behind
    // the text are passed over. With length 8, the starts 0, 5, 3, 8 leave 0 and 5.
    if (run.start < length && (runs.empty() || run.start > runs.back().start)) runs.push_back(run);
  }
  if (stream.HasFailed()) return false;
  GetStyles().characters = std::move(runs);
  DropEmptyStyles();
  return true;
}

void Text::SaveParagraphStyles(SwapOStream& stream) const {
  stream.Put(kVersion).Put(static_cast<std::uint32_t>(mStyles ? mStyles->paragraphs.size() : 0));
  if (!mStyles) return;
  for (auto const& [start, style] : mStyles->paragraphs) {
    stream.Put(start)
        .Put(style.alignment)
        .Put(style.firstIndent)
        .Put(style.leftIndent)
        .Put(style.rightIndent)
        .Put(style.lineSpacing);
    // The number of tabs is stored in one byte, so those after the first 255 are not written.
    std::size_t const tabs = std::min<std::size_t>(style.tabStops.size(), 255);
    stream.Put(static_cast<std::uint8_t>(tabs));
    for (std::size_t i = 0; i < tabs; ++i) stream.Put(style.tabStops[i].position).Put(style.tabStops[i].kind);
  }
}

bool Text::LoadParagraphStyles(SwapIStream& stream) {
  if (stream.Get<std::uint8_t>() != kVersion) return false;
  std::uint64_t const length = GetPromisedLength();
  Runs<ParagraphStyle> runs;
  for (std::uint32_t count = stream.Get<std::uint32_t>(); count > 0 && !stream.HasFailed(); --count) {
    Run<ParagraphStyle> run;
    ParagraphStyle& style = run.style;
    stream.Get(run.start)
        .Get(style.alignment)
        .Get(style.firstIndent)
        .Get(style.leftIndent)
        .Get(style.rightIndent)
        .Get(style.lineSpacing);
    for (int tabs = stream.Get<std::uint8_t>(); tabs > 0 && !stream.HasFailed(); --tabs) {
      ParagraphStyle::TabStop tab;
      stream.Get(tab.position).Get(tab.kind);
      style.tabStops.push_back(tab);
    }
    // Unlike with characters, a start equal to the length is accepted, for an empty last
    // paragraph.
    if (run.start <= length && (runs.empty() || run.start > runs.back().start))
      runs.push_back(std::move(run));
  }
  // Checked before the old runs are replaced, since a failed read may have left the last run half
  // filled.
  if (stream.HasFailed()) return false;
  GetStyles().paragraphs = std::move(runs);
  DropEmptyStyles();
  return true;
}

}  // namespace Velmar
