#pragma once

#include "Life.h"

namespace Velmar {

// A table of an external database among those of the file, in some lives, where a server can be started. It outlives them all,
// but each begins with an empty one.
bool HaveGoods(unsigned seed);
void DefineGoods(DBFileUser& file);
Records ReadGoods(Person const& person, DBFileUser& from);

void AddGoods(Person& me, Draw& draw);
void ChangeGoods(Person& me, Draw& draw);
void DeleteGoods(Person& me, Draw& draw);
void FindGoods(Person& me, Draw& draw);

}  // namespace Velmar
