// MakeResources TEXTS DATABASE: makes the database that the engine reads its texts from. How the file of
// texts is written stands at its top.
#include <algorithm>
#include <charconv>
#include <cstdio>
#include <fstream>
#include <set>
#include <string>
#include <string_view>
#include <system_error>
#include <vector>

#include "HBFile.h"
#include "HBPosition.h"
#include "support/Thread.h"
#include "support/Unicode.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/HBEngine.h"

using namespace Velmar;

namespace {

constexpr char kPlace = 0x7F;  // stands before the number of what the engine fills in

std::string_view Trim(std::string_view text) {
  std::size_t const first = text.find_first_not_of(" \t\r");
  return first == text.npos ? std::string_view()
                            : text.substr(first, text.find_last_not_of(" \t\r") + 1 - first);
}

bool IsDigit(std::string_view text, std::size_t at) {
  return at < text.size() && text[at] >= '0' && text[at] <= '9';
}

// The length of "{12}" at a place of the text, or 0.
std::size_t PlaceholderLength(std::string_view text, std::size_t at) {
  std::size_t end = at + 1;
  while (IsDigit(text, end)) ++end;
  return text[at] == '{' && end > at + 1 && end < text.size() && text[end] == '}' ? end + 1 - at : 0;
}

// Reads the whole file and tells all its mistakes, each with its line.
class Reader {
public:
  Reader(char const* path, HBPosition& root) : mPath(path), mFile(path), mRoot(root) {}

  bool Read() {
    for (std::string line; std::getline(mFile, line);) {
      ++mLine;
      std::string_view text = line;
      if (mLine == 1 && text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
      text = Trim(text);
      if (text.starts_with('[')) {
        ReadCategory(text);
      } else if (!text.empty() && text[0] != '#') {
        ReadTexts(text);
      }
    }
    unistring language;
    mRoot.Get(MakeTextKey(kMessageTexts, 0, 1), language);
    if (!mFile.eof()) {
      Complain("the file can't be read");
    } else if (Locale::GetTypeFromNonLocalizedLanguage(language) == Locale::kNone) {
      Complain("text 0 of category 129 is not the English name of a language");
    }
    return !mMistaken;
  }

private:
  void Complain(std::string const& text) {
    std::fprintf(stderr, "%s:%zu: %s\n", mPath, mLine, text.c_str());
    mMistaken = true;
  }

  // A number that did not stand in this list before.
  std::uint32_t ReadNumber(std::string_view text, std::set<std::uint32_t>& earlier) {
    std::uint32_t number = 0;
    char const* const end = text.data() + text.size();
    if (auto const [rest, error] = std::from_chars(text.data(), end, number);
        error != std::errc() || rest != end) {
      Complain("\"" + std::string(text) + "\" is not a number");
    } else if (!earlier.insert(number).second) {
      Complain("number " + std::string(text) + " stands further up already");
    }
    return number;
  }

  void ReadCategory(std::string_view line) {
    std::size_t const end = std::min(line.find(']'), line.size());
    mCategory = ReadNumber(Trim(line.substr(1, end - 1)), mCategories);
    mNumbers.clear();
  }

  void ReadTexts(std::string_view line) {
    std::vector<std::string> const columns = Split(line);
    if (columns.size() < 2) return Complain("no \"|\" between number and text");
    std::uint32_t const next = mNumbers.empty() ? 0 : mLast + 1;
    mLast = ReadNumber(columns[0].empty() ? std::to_string(next) : columns[0], mNumbers);
    for (std::uint32_t variant = 1; variant < columns.size(); ++variant) {
      unistring text;
      if (!text.ConvertFromStdString(columns[variant], Unicode::kUTF8))
        Complain("the file is not saved as UTF-8");
      if (!text.empty()) mRoot.Put(MakeTextKey(mCategory, mLast, variant), text);
    }
  }

  std::vector<std::string> Split(std::string_view line) {
    std::vector<std::string> columns(1);
    std::size_t blanks = 0;  // at the end of the column so far
    for (std::size_t at = 0; at < line.size(); ++at) {
      std::string& column = columns.back();
      bool const isBlank = line[at] == ' ' || line[at] == '\t';
      if (line[at] == '|') {
        column.resize(column.size() - blanks);
        columns.emplace_back();
      } else if (std::size_t const length = PlaceholderLength(line, at)) {
        if (IsDigit(line, at + length)) Complain("a digit can't follow a placeholder");
        column += kPlace;
        column += line.substr(at + 1, length - 2);
        at += length - 1;
      } else if (line[at] == '\\') {
        column += Unescape(line.substr(++at, 1));
      } else if (!isBlank || !column.empty()) {
        column += line[at];
      }
      blanks = isBlank && !column.empty() ? blanks + 1 : 0;
    }
    return columns;
  }

  char Unescape(std::string_view letter) {
    if (letter == "n") return '\r';  // as everywhere in texts of the engine
    if (letter == "s") return ' ';
    if (letter != "|" && letter != "\\") Complain("\"\\" + std::string(letter) + "\" means nothing");
    return letter.empty() ? ' ' : letter[0];
  }

  char const* mPath;
  std::ifstream mFile;
  HBPosition& mRoot;
  std::size_t mLine = 0;
  bool mMistaken = false;
  std::uint32_t mCategory = 0;
  std::set<std::uint32_t> mCategories;
  std::set<std::uint32_t> mNumbers;  // of this category
  std::uint32_t mLast = 0;
};

bool MakeDatabase(char const* texts, UniversalPath const& path) {
  HBFile file(path);
  Error error = file.CreateOpen();
  bool complete = false;
  if (error == 0) {
    {
      HBPosition root(&file, KNull);
      complete = Reader(texts, root).Read();
    }
    error = file.Close();
  }
  if (error != 0) std::fprintf(stderr, "%s: error %d\n", path.StdioPath().c_str(), error.GetCode());
  return complete && error == 0;
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) {
    std::fputs("Usage: MakeResources TEXTS DATABASE\n", stderr);
    return 2;
  }
  // Programs may have the old database open: it stays whole until the new one takes its name.
  UniversalPath const target(unistring::FromUTF8(arguments[2]));
  UniversalPath const unfinished(unistring::FromUTF8(arguments[2] + std::string(".new")));
  static_cast<void>(unfinished.Delete());

  Thread::InitializeSupport();
  HBEngine::Startup(true, 4096, nullptr, false, false);
  bool const made = MakeDatabase(arguments[1], unfinished);
  HBEngine::Shutdown();
  Thread::ShutdownSupport();

  if (made && std::rename(unfinished.StdioPath().c_str(), target.StdioPath().c_str()) == 0) return 0;
  static_cast<void>(unfinished.Delete());
  return 1;
}
