// An invoice in the customer's own forms: what people typed becomes exact values, and these become texts again.
#include <algorithm>
#include <iostream>
#include <vector>

#include "support/DateTime.h"
#include "support/FixPt.h"
#include "support/Locale.h"

using namespace Velmar;

int main() {
  Locale const german(Locale::kGerman);

  FixPt const price(u"1.234,50", german);
  FixPt total = price * FixPt(u"1,19", german);
  total.Round(2);
  DateTime due(u"15.02.2024", german);
  due.SetDaysSinceEpoch(due.GetDaysSinceEpoch() + 14);
  std::cout << "To pay: " << total.AsUnistring(german).ToUTF8() << " by " << due.AsUnistring(german).ToUTF8()
            << '\n';

  std::vector<unistring> customers = {u"Zorn", u"Öztürk", u"Adler", u"Ärmel", u"Otto"};
  std::sort(customers.begin(), customers.end(),
            [&](unistring const& a, unistring const& b) { return german->Compare(a, b) < 0; });
  for (unistring const& customer : customers) std::cout << customer.ToUTF8() << '\n';
}
