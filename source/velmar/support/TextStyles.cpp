#include <algorithm>

#include "support/Fonts.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

// Styles in files, and never to change. Numbers are big-endian: u8 version 1, u32 count of runs, then for each
//
//   characters   u32 start, u8 mask, u16 font, u16 size, u32 color, u16 faces, u16 faces that count
//   paragraphs   u32 start, u8 alignment, i32 first, left and right indent and line spacing, u8 n, n x (i32, u8) tabs
//
// A text whose third character on is bold: 01 00000001 | 00000002 00 0000 000C 000000FF 0100 0100.

namespace {
constexpr std::uint8_t kVersion = 1;
}

Text::~Text() = default;

Text::Text(Text const& other) : TextBuffer(other), mStream(other.mStream), mSingleByte(other.mSingleByte) {
  if (other.mStyles) mStyles = std::make_unique<Styles>(*other.mStyles);
}

Text::Text(Text&& other) noexcept { *this = std::move(other); }

Text& Text::operator=(Text const& other) {
  if (this == &other) return *this;
  auto styles = other.mStyles ? std::make_unique<Styles>(*other.mStyles) : nullptr;
  TextBuffer::operator=(other);
  mStyles = std::move(styles);
  mStream = other.mStream;
  mSingleByte = other.mSingleByte;
  return *this;
}

Text& Text::operator=(Text&& other) noexcept {
  TextBuffer::operator=(std::move(other));
  std::swap(mStyles, other.mStyles);
  std::swap(mStream, other.mStream);
  std::swap(mSingleByte, other.mSingleByte);
  return *this;
}

int Text::Reset() {
  mStyles.reset();
  mStream.reset();
  return TextBuffer::Reset();
}

void Text::Reset(RefCountedObjPtr<IUnicodeStreamShim> stream) {
  Reset();
  mStream = std::move(stream);
}

Error Text::FullyLoadFromStream() {
  RefCountedObjPtr<IUnicodeStreamShim> const stream = std::exchange(mStream, {});
  if (!stream) return 0;
  std::uint64_t const size = stream->SizeOf();
  char16_t piece[1024];
  std::uint64_t total = 0;
  for (std::size_t count; (count = stream->Read(piece, 1024)) != 0; total += count) Append(std::u16string_view(piece, count));
  return total == size ? 0 : kErrorOutOfMemory;
}

// --- Runs -----------------------------------------------------------------------------------------------------

Text::Styles& Text::GetStyles() {
  if (!mStyles) mStyles = std::make_unique<Styles>();
  return *mStyles;
}

void Text::SplitRunAt(std::uint32_t position) {
  auto& runs = GetStyles().characters;
  auto const after = std::upper_bound(runs.begin(), runs.end(), position, [](std::uint32_t at, auto const& run) { return at < run.start; });
  if (after != runs.begin() && std::prev(after)->start == position) return;
  runs.insert(after, {position, after == runs.begin() ? BaseCharacterStyle() : std::prev(after)->style});
}

void Text::JoinRuns() {
  if (!mStyles) return;
  auto& runs = mStyles->characters;
  BaseCharacterStyle before;
  std::erase_if(runs, [&](auto const& run) {
    if (run.start >= GetLength() || run.style == before) return true;
    before = run.style;
    return false;
  });
  if (runs.empty() && mStyles->paragraphs.empty()) mStyles.reset();
}

// Keeps the styles of what stays in place; what came in has none yet.
void Text::RangeReplaced(std::uint32_t start, std::uint32_t count, std::uint32_t newCount) {
  if (!mStyles) return;
  auto& runs = mStyles->characters;
  if (!runs.empty()) {
    BaseCharacterStyle after;
    std::uint32_t const end = start + count;
    for (auto const& run : runs) {
      if (run.start <= end) after = run.style;
    }
    std::erase_if(runs, [&](auto const& run) { return run.start >= start && run.start <= end; });
    for (auto& run : runs) {
      if (run.start > end) run.start = run.start - count + newCount;
    }
    auto const at = std::find_if(runs.begin(), runs.end(), [&](auto const& run) { return run.start >= start; });
    auto const next = newCount ? runs.insert(at, {start, BaseCharacterStyle()}) + 1 : at;
    runs.insert(next, {start + newCount, after});
  }
  for (auto& run : mStyles->paragraphs) {
    if (run.start > start) run.start = run.start >= start + count ? run.start - count + newCount : start;
  }
  JoinRuns();
}

int Text::Replace(std::uint32_t start, std::uint32_t count, Text const& text) {
  if (start > GetLength()) return 0;
  if (&text == this) return Replace(start, count, Text(text));
  TextBuffer::Replace(start, count, text.View());
  if (!text.mStyles) return 0;
  auto const& runs = text.mStyles->characters;
  for (std::size_t i = 0; i < runs.size(); ++i) {
    std::uint32_t const end = i + 1 < runs.size() ? runs[i + 1].start : text.GetLength();
    SetStyle(runs[i].style, 1, start + runs[i].start, end - runs[i].start);
  }
  for (auto const& run : text.mStyles->paragraphs) SetParagraphStyle(run.style, start + run.start);
  return 0;
}

Text Text::GetRange(std::uint32_t start, std::uint32_t count) const {
  Text part(View().substr(std::min(start, GetLength()), count));
  if (!mStyles) return part;
  part.mStyles = std::make_unique<Styles>(*mStyles);
  auto const cut = [start](auto& runs) {
    for (auto& run : runs) run.start = run.start > start ? run.start - start : 0;
    // Of those that began before the part only the last one reaches into it.
    while (runs.size() > 1 && runs[1].start == 0) runs.erase(runs.begin());
  };
  cut(part.mStyles->characters);
  cut(part.mStyles->paragraphs);
  part.JoinRuns();
  return part;
}

int Text::HasNonDefaultStyle() const noexcept {
  return mStyles ? (mStyles->characters.empty() ? 0 : 1) | (mStyles->paragraphs.empty() ? 0 : 2) : 0;
}

void Text::SetStyle(BaseCharacterStyle const& style, int flag, std::uint32_t start, std::int64_t count) {
  if (start >= GetLength() || count == 0) return;
  std::uint32_t const end = count < 0 ? GetLength() : static_cast<std::uint32_t>(std::min<std::int64_t>(GetLength(), start + count));
  SplitRunAt(start);
  SplitRunAt(end);
  for (auto& run : GetStyles().characters) {
    if (run.start < start || run.start >= end) continue;
    BaseCharacterStyle& now = run.style;
    BaseCharacterStyle const defaults;
    BaseCharacterStyle const& from = flag ? style : defaults;
    if (style.mask & BaseCharacterStyle::kFont) now.font = from.font;
    if (style.mask & BaseCharacterStyle::kSize) now.size = from.size;
    if (style.mask & BaseCharacterStyle::kColor) now.color = from.color;
    std::uint16_t const faces = style.facesThatCount;
    now.faces = static_cast<std::uint16_t>((now.faces & ~faces) | (from.faces & faces));
    now.mask = static_cast<std::uint8_t>(flag ? now.mask | style.mask : now.mask & ~style.mask);
    now.facesThatCount = static_cast<std::uint16_t>(flag ? now.facesThatCount | faces : now.facesThatCount & ~faces);
  }
  JoinRuns();
}

void Text::RemoveStyle(BaseCharacterStyle const& style) {
  if (!mStyles) return;
  for (auto& run : mStyles->characters) {
    BaseCharacterStyle& now = run.style;
    std::uint8_t same = 0;
    if (now.font == style.font) same |= BaseCharacterStyle::kFont;
    if (now.size == style.size) same |= BaseCharacterStyle::kSize;
    if (now.color == style.color) same |= BaseCharacterStyle::kColor;
    same &= now.mask & style.mask;
    if (same & BaseCharacterStyle::kFont) now.font = 0;
    if (same & BaseCharacterStyle::kSize) now.size = 12;
    if (same & BaseCharacterStyle::kColor) now.color = BaseCharacterStyle::kColor_Black;
    now.mask = static_cast<std::uint8_t>(now.mask & ~same);
    std::uint16_t faces = style.facesThatCount & now.facesThatCount & static_cast<std::uint16_t>(~(now.faces ^ style.faces));
    if ((now.faces ^ style.faces) & BaseCharacterStyle::kCaseFaces) faces &= static_cast<std::uint16_t>(~BaseCharacterStyle::kCaseFaces);
    now.faces = static_cast<std::uint16_t>(now.faces & ~faces);
    now.facesThatCount = static_cast<std::uint16_t>(now.facesThatCount & ~faces);
  }
  JoinRuns();
}

void Text::SetParagraphStyle(ParagraphStyle const& style, std::uint32_t start) {
  auto& runs = GetStyles().paragraphs;
  auto const at = std::lower_bound(runs.begin(), runs.end(), start, [](auto const& run, std::uint32_t position) { return run.start < position; });
  if (at != runs.end() && at->start == start) {
    at->style = style;
  } else {
    runs.insert(at, {start, style});
  }
}

BaseCharacterStyle Text::GetStyleAt(std::uint32_t position) const noexcept {
  BaseCharacterStyle style;
  if (!mStyles) return style;
  for (auto const& run : mStyles->characters) {
    if (run.start <= position) style = run.style;
  }
  return style;
}

void Text::ResetAllStyleBuffers() noexcept { mStyles.reset(); }

std::size_t Text::GetStyleEntryCount() const noexcept {
  return mStyles ? mStyles->characters.size() + mStyles->paragraphs.size() : 0;
}

void Text::TranslateCharacterStyles(StyleTranslator& translator) {
  if (!mStyles) return;
  for (auto& run : mStyles->characters) translator.Translate(run.style);
  for (auto& run : mStyles->paragraphs) translator.Translate(run.style);
}

// --- For the screen -------------------------------------------------------------------------------------------

namespace {

void AppendEscaped(std::u16string& out, std::u16string_view text, bool breaks) {
  for (char16_t c : text) {
    switch (c) {
      case u'&': out += u"&amp;"; break;
      case u'<': out += u"&lt;"; break;
      case u'>': out += u"&gt;"; break;
      case u'"': out += u"&quot;"; break;
      case u'\r': out += breaks ? u"<br>" : u"\r"; break;
      default: out += c;
    }
  }
}

unistring Number(std::uint32_t value) { return unistring::FromASCII(std::to_string(value)); }

unistring GetDeclarations(BaseCharacterStyle const& style, FontMapper const& fonts, bool svg) {
  unistring css;
  auto const add = [&](std::u16string_view declaration) { css += declaration; };
  if (style.mask & BaseCharacterStyle::kFont) {
    add(u"font-family: '");
    AppendEscaped(css, fonts.GetFamilyName(style.font), false);
    add(u"';");
  }
  if (style.mask & BaseCharacterStyle::kSize) add(u"font-size: " + Number(style.size) + u"px;");
  if (style.mask & BaseCharacterStyle::kColor) {
    unistring color = svg ? u"fill: #" : u"color: #";
    for (int shift = 28; shift >= 8; shift -= 4) color += u"0123456789ABCDEF"[style.color >> shift & 15];
    add(color + u";");
  }
  std::uint16_t const faces = style.faces & style.facesThatCount;
  if (faces & BaseCharacterStyle::kBold) add(u"font-weight: bold;");
  if (faces & BaseCharacterStyle::kItalic) add(u"font-style: italic;");
  bool const underline = faces & (BaseCharacterStyle::kUnderline | BaseCharacterStyle::kWordUnderline | BaseCharacterStyle::kDoubleUnderline);
  bool const strike = faces & BaseCharacterStyle::kStrikethrough;
  if (underline || strike) add(strike ? (underline ? u"text-decoration: underline line-through;" : u"text-decoration: line-through;") : u"text-decoration: underline;");
  if (faces & BaseCharacterStyle::kSmallCaps) add(u"font-variant: small-caps;");
  if (faces & BaseCharacterStyle::kSuperscript) add(u"vertical-align: super;");
  if (faces & BaseCharacterStyle::kSubscript) add(u"vertical-align: sub;");
  if (faces & BaseCharacterStyle::kHighlight) add(u"background-color: yellow;");
  switch (faces & BaseCharacterStyle::kCaseFaces) {
    case BaseCharacterStyle::kUpper: add(u"text-transform: uppercase;"); break;
    case BaseCharacterStyle::kLower: add(u"text-transform: lowercase;"); break;
    case BaseCharacterStyle::kTitleCase: add(u"text-transform: capitalize;"); break;
    default: break;
  }
  return css;
}

}  // namespace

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
    AppendEscaped(out, part, false);
    out += u"</tspan>";
  });
  return out + u"</text>";
}

// --- In files -------------------------------------------------------------------------------------------------

void Text::SaveCharacterStyles(SwapOStream& stream) const {
  stream.Put(kVersion).Put(static_cast<std::uint32_t>(mStyles ? mStyles->characters.size() : 0));
  if (!mStyles) return;
  for (auto const& [start, style] : mStyles->characters) {
    stream.Put(start).Put(style.mask).Put(style.font).Put(style.size).Put(style.color).Put(style.faces).Put(style.facesThatCount);
  }
}

bool Text::LoadCharacterStyles(SwapIStream& stream) {
  if (stream.Get<std::uint8_t>() != kVersion) return false;
  std::vector<Run<BaseCharacterStyle>> runs;
  for (std::uint32_t count = stream.Get<std::uint32_t>(); count > 0 && !stream.HasFailed(); --count) {
    Run<BaseCharacterStyle> run;
    stream.Get(run.start).Get(run.style.mask).Get(run.style.font).Get(run.style.size).Get(run.style.color);
    stream.Get(run.style.faces).Get(run.style.facesThatCount);
    if (run.start < GetLength() && (runs.empty() || run.start > runs.back().start)) runs.push_back(run);
  }
  if (stream.HasFailed()) return false;
  GetStyles().characters = std::move(runs);
  JoinRuns();
  return true;
}

void Text::SaveParagraphStyles(SwapOStream& stream) const {
  stream.Put(kVersion).Put(static_cast<std::uint32_t>(mStyles ? mStyles->paragraphs.size() : 0));
  if (!mStyles) return;
  for (auto const& [start, style] : mStyles->paragraphs) {
    stream.Put(start).Put(style.alignment).Put(style.firstIndent).Put(style.leftIndent).Put(style.rightIndent).Put(style.lineSpacing);
    std::size_t const tabs = std::min<std::size_t>(style.tabStops.size(), 255);
    stream.Put(static_cast<std::uint8_t>(tabs));
    for (std::size_t i = 0; i < tabs; ++i) stream.Put(style.tabStops[i].position).Put(style.tabStops[i].kind);
  }
}

bool Text::LoadParagraphStyles(SwapIStream& stream) {
  if (stream.Get<std::uint8_t>() != kVersion) return false;
  std::vector<Run<ParagraphStyle>> runs;
  for (std::uint32_t count = stream.Get<std::uint32_t>(); count > 0 && !stream.HasFailed(); --count) {
    Run<ParagraphStyle> run;
    ParagraphStyle& style = run.style;
    stream.Get(run.start).Get(style.alignment).Get(style.firstIndent).Get(style.leftIndent).Get(style.rightIndent).Get(style.lineSpacing);
    for (int tabs = stream.Get<std::uint8_t>(); tabs > 0 && !stream.HasFailed(); --tabs) {
      ParagraphStyle::TabStop tab;
      stream.Get(tab.position).Get(tab.kind);
      style.tabStops.push_back(tab);
    }
    if (run.start <= GetLength()) runs.push_back(std::move(run));
  }
  if (stream.HasFailed()) return false;
  GetStyles().paragraphs = std::move(runs);
  return true;
}

}  // namespace Velmar
