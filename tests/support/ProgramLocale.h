#pragma once

#include <locale>
#include <string>

namespace Velmar {

// Has the program's streams write and read numbers as people do who put blanks between thousands and a comma before decimals.
class ProgramLocale {
public:
  ProgramLocale() : mFormer(std::locale::global(std::locale(std::locale::classic(), new Punctuation))) {}
  ~ProgramLocale() { std::locale::global(mFormer); }
  ProgramLocale(ProgramLocale const&) = delete;
  ProgramLocale& operator=(ProgramLocale const&) = delete;

private:
  struct Punctuation : std::numpunct<char> {
    char do_decimal_point() const override { return ','; }
    char do_thousands_sep() const override { return ' '; }
    std::string do_grouping() const override { return "\3"; }
  };

  std::locale const mFormer;
};

}  // namespace Velmar
