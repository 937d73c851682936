/*
 * Checks how styles follow the units of a Text through edits, how they add up and are taken away,
 * and how they are saved, loaded and turned into markup. For the edits, one helper builds a text
 * whose styles can be told from its letters and another writes the styles found as a string, so
 * that a whole result is compared at once. The saving test loads its own output again, cut at each
 * length, to see that a partial load is refused.
 */
#include <gtest/gtest.h>

#include "../storage/Hex.h"
#include "support/Fonts.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {
namespace {

using Style = BaseCharacterStyle;

Style Face(std::uint16_t bits) {
  Style style;
  style.AddFace(bits);
  return style;
}

// A text where capital letters are bold and digits are red.
Text Styled(char16_t const* content) {
  Text text(content);
  Style red;
  red.SetColor(Style::MakeColor(255, 0, 0));
  for (std::uint32_t i = 0; i < text.GetLength(); ++i) {
    // The arguments after the style are 1 to apply it, the start and the count. Small letters get
    // no style, so "abCDEf12g" looks like "..BBB.rr.".
    if (text[i] >= u'A' && text[i] <= u'Z') text.SetStyle(Face(Style::kBold), 1, i, 1);
    if (text[i] >= u'0' && text[i] <= u'9') text.SetStyle(red, 1, i, 1);
  }
  return text;
}

// For each unit "B" when bold, "r" when red, else ".".
std::string Looks(Text const& text) {
  std::string looks;
  for (std::uint32_t i = 0; i < text.GetLength(); ++i) {
    Style const style = text.GetStyleAt(i);
    // Bold is asked first, so a unit both bold and red shows as B. Any color in the mask shows as
    // r, whatever its value.
    looks += style.faces & Style::kBold ? 'B' : style.mask & Style::kColor ? 'r' : '.';
  }
  return looks;
}

TEST(TextStyles, StayWithTheirCharacters) {
  struct Case {
    char const* name;
    void (*edit)(Text&);
    // The looks expected once "abCDEf12g" is edited. Deleting 5 units from 1 takes b to f and
    // leaves "a12g", hence ".rr.". Raising ß to SS makes two units of one, so the runs behind it
    // must move by one.
    char const* looks;
  } const cases[] = {
      {"untouched", [](Text&) {}, "..BBB.rr."},
      {"deleted before", [](Text& t) { t.Delete(0, 1); }, ".BBB.rr."},
      {"deleted across", [](Text& t) { t.Delete(1, 5); }, ".rr."},
      {"deleted to a border", [](Text& t) { t.Delete(2, 3); }, "...rr."},
      {"deleted to the end", [](Text& t) { t.Delete(4, 99); }, "..BB"},
      {"plain units continue what they follow", [](Text& t) { t.Insert(5, u"xy"); }, "..BBBBB.rr."},
      {"plain units before a run", [](Text& t) { t.Insert(2, u"xy"); }, "....BBB.rr."},
      {"plain units take the look of those replaced", [](Text& t) { t.Replace(2, 1, u"xyz"); },
       "..BBBBB.rr."},
      {"a plain text stays plain", [](Text& t) { t.Insert(3, Text(u"xy")); }, "..B..BB.rr."},
      {"styles come along", [](Text& t) { t.Replace(3, 1, Styled(u"x12Y")); }, "..B.rrBB.rr."},
      {"appended", [](Text& t) { t.Append(Styled(u"Ab1")); }, "..BBB.rr.B.r"},
      {"appended to itself", [](Text& t) { t += t; }, "..BBB.rr...BBB.rr."},
      {"set", [](Text& t) { t.Set(Styled(u"aB")); }, ".B"},
      {"set to plain units", [](Text& t) { t.Set(u"aB"); }, ".."},
      {"a part appended", [](Text& t) { t.Append(Styled(u"1Ab12c"), 1, 3); }, "..BBB.rr.B.r"},
      {"a plain part appended", [](Text& t) { t.Delete(5, 4), t.Append(Styled(u"1ab"), 1, 9); }, "..BBB.."},
      {"a literal", [](Text& t) { t.Insert(3, u"\""), t.MakeLiteral(); }, "..BBBBB.rr."},
      {"longer letters", [](Text& t) { t.Replace(0, 1, Text(u"ß")), t.FoldCase(true, Locale::kGerman); },
       "...BBB.rr."},
  };
  for (Case const& c : cases) {
    SCOPED_TRACE(c.name);
    Text text = Styled(u"abCDEf12g");
    c.edit(text);
    EXPECT_EQ(Looks(text), c.looks);
  }
  Text text = Styled(u"aB1");
  text.Delete(1, 2);
  // Only the plain "a" is left, and the runs of the deleted units must be gone too, not merely out
  // of reach.
  EXPECT_EQ(text.HasNonDefaultStyle(), 0);
  EXPECT_EQ(text.GetStyleEntryCount(), 0u);
}

TEST(TextStyles, ApplyAndRemoveWhatCounts) {
  Text text(u"abc");
  text.SetStyle(Face(Style::kItalic));
  // Faces add up: units 0 and 1 become bold and stay italic, unit 2 is outside the range.
  text.SetStyle(Face(Style::kBold), 1, 0, 2);
  EXPECT_EQ(text.GetStyleAt(0).faces, Style::kBold | Style::kItalic);
  EXPECT_EQ(text.GetStyleAt(2).faces, Style::kItalic);

  // The letter cases exclude each other, and only an equal one is taken away.
  text.SetStyle(Face(Style::kTitleCase));
  text.SetStyle(Face(Style::kUpper));
  EXPECT_EQ(text.GetStyleAt(0).faces, Style::kBold | Style::kItalic | Style::kUpper);
  Style removed;
  // The text is upper case, not title case, so of these two faces only italic can go.
  removed.SetFaces(Style::kTitleCase | Style::kItalic);
  text.RemoveStyle(removed);
  EXPECT_EQ(text.GetStyleAt(0).faces, Style::kBold | Style::kUpper);
  removed.SetFaces(Style::kAllFaces);
  text.RemoveStyle(removed);
  EXPECT_EQ(text.HasNonDefaultStyle(), 0);

  Style size;
  size.SetSize(18);
  text.SetStyle(size);
  // RemoveStyle compares sizes, so 20 leaves the 18 in place. SetStyle with 0 as its second
  // argument clears the size without comparing.
  size.SetSize(20);
  text.RemoveStyle(size);
  EXPECT_EQ(text.GetStyleAt(1).size, 18);
  text.SetStyle(size, 0);
  EXPECT_EQ(text.HasNonDefaultStyle(), 0);

  // No face at all clears those that are there.
  text.SetStyle(Face(Style::kBold | Style::kStrikethrough));
  Style plain;
  plain.SetFaces(0);
  text.SetStyle(plain);
  EXPECT_EQ(text.GetStyleAt(0).faces, 0);
}

TEST(TextStyles, SavedFormsKeepTheirBytes) {
  Text text(u"abcd");
  Style style = Face(Style::kBold);
  style.SetFont(0x0102);
  style.SetSize(18);
  style.SetColor(Style::MakeColor(1, 2, 3));
  // Units 1 and 2 only, so that the saved form must also tell where the style ends.
  text.SetStyle(style, 1, 1, 2);
  ParagraphStyle paragraph;
  paragraph.alignment = 2;
  paragraph.firstIndent = -100;
  paragraph.lineSpacing = 1;
  paragraph.tabStops = {{7200, 1}};
  text.SetParagraphStyle(paragraph);

  BufferSwapOStream characters;
  text.SaveCharacterStyles(characters);
  // Spelled out byte by byte, because saving and loading could change together and still agree
  // with each other while older data became unreadable.
  EXPECT_EQ(Hex(characters.GetBytes().data(), characters.GetBytes().size()),
            "01 00 00 00 02 "
            "00 00 00 01 07 01 02 00 12 01 02 03 FF 01 00 01 00 "
            "00 00 00 03 00 00 00 00 0C 00 00 00 FF 00 00 00 00");
  BufferSwapOStream paragraphs;
  text.SaveParagraphStyles(paragraphs);
  EXPECT_EQ(Hex(paragraphs.GetBytes().data(), paragraphs.GetBytes().size()),
            "01 00 00 00 01 "
            "00 00 00 00 02 FF FF FF 9C 00 00 00 00 00 00 00 00 00 00 00 01 01 00 00 1C 20 01");

  // Sizes from nothing to the whole. A load that runs short must return false and leave the former
  // styles alone: "aBcd" keeps ".B..", and only the complete bytes replace that with ".BB.".
  for (std::size_t size = 0; size <= characters.GetBytes().size(); ++size) {
    BufferSwapIStream in(characters.GetBytes().data(), size);
    Text loaded = Styled(u"aBcd");
    bool const isWhole = size == characters.GetBytes().size();
    EXPECT_EQ(loaded.LoadCharacterStyles(in), isWhole);
    EXPECT_EQ(loaded.GetStyleAt(1) == style, isWhole);
    EXPECT_EQ(Looks(loaded), isWhole ? ".BB." : ".B..");
  }
  // Runs behind the end of a shorter text are left out.
  BufferSwapIStream in(characters.GetBytes().data(), characters.GetBytes().size());
  Text shorter(u"ab");
  EXPECT_TRUE(shorter.LoadCharacterStyles(in));
  EXPECT_EQ(shorter.GetStyleEntryCount(), 1u);
  // Stops one byte short of the whole, which is loaded separately below.
  for (std::size_t size = 0; size < paragraphs.GetBytes().size(); ++size) {
    BufferSwapIStream cut(paragraphs.GetBytes().data(), size);
    EXPECT_FALSE(shorter.LoadParagraphStyles(cut));
  }
  BufferSwapIStream whole(paragraphs.GetBytes().data(), paragraphs.GetBytes().size());
  EXPECT_TRUE(shorter.LoadParagraphStyles(whole));
  // The result is more than yes or no: it was 0 without styles and is 3 with both character and
  // paragraph styles.
  EXPECT_EQ(shorter.HasNonDefaultStyle(), 3);
}

// Gives every font the same awkward name. The quotation mark would end the quoted name early and
// the < would open a tag, so in the markup A'< must become A&lt; between the quotes.
class TestFonts : public FontMapper {
public:
  unistring GetFamilyName(std::uint16_t) const override { return u"A'<"; }
};

// Raises each font number by one, which shows that the translator's change reaches the text.
class NextFont : public StyleTranslator {
public:
  void Translate(ParagraphStyle&) override {}
  void Translate(CharacterStyle& style) override { ++style.font; }
};

TEST(TextStyles, BecomeMarkup) {
  // The return and line feed must become a single break, and the control character at the end must
  // vanish from the markup.
  Text text(u"a<b\r\nc\x01");
  Style style = Face(Style::kBold);
  style.SetFont(1);
  text.SetStyle(style, 1, 2, 1);
  EXPECT_EQ(text.GetAsCSS(TestFonts()).ToUTF8(),
            "<span style=\"\">a&lt;</span>"
            "<span style=\"font-family: 'A&lt;';font-weight: bold;\">b</span>"
            "<span style=\"\"><br>c</span>");
  // The plain FontMapper yields no font-family here, though the style has a font. The line end
  // becomes a line feed, not a tag.
  EXPECT_EQ(text.GetAsSVG(FontMapper()).ToUTF8(),
            "<text><tspan style=\"\">a&lt;</tspan><tspan style=\"font-weight: bold;\">b</tspan>"
            "<tspan style=\"\">\nc</tspan></text>");
  NextFont next;
  text.TranslateCharacterStyles(next);
  // It was 1 before the translation.
  EXPECT_EQ(text.GetStyleAt(2).font, 2);
}

}  // namespace
}  // namespace Velmar
