#pragma once

#include "Life.h"

namespace Velmar {

// A file of somebody's own with what he has to say about his customers, who are in the other one. He has it open for a while, and
// what he writes comes with the same commits; whether both files have it after a crash nobody promises.
void KeepDiary(Person& me, Draw& draw);
void CloseDiary(Person& me);
void CompareDiary(Person& me);
Records ReadDiary(Person& me);  // what is stored there
// The days that go with a customer who is deleted while the diary is open.
void ForgetDaysOf(Person& me, Values const& customer);

}  // namespace Velmar
