#include "support/FixPt.h"
#include "support/Locale.h"

int main() {
  Velmar::Locale const english(Velmar::Locale::kEnglish);
  Velmar::FixPt const sum = Velmar::FixPt(u"0.1", english) + Velmar::FixPt(u"0.2", english);
  return sum.AsUnistring(english) == u"0.3" ? 0 : 1;
}
