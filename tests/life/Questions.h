#pragma once

#include "Life.h"

namespace Velmar {

// What a statement answers, with ',' between columns and ';' between rows.
std::string Ask(DBFileUser& file, std::string const& statement);
DBError Ask(DBFileUser& file, std::string const& statement, std::string& answer);  // or why there is none
std::string Evaluate(DBRecordCursor const& record, std::string const& formula);

// Asks for some of a person's customers by every road that leads to them, in the file itself and from another one that refers to
// it. All must give what the model has.
void AskByEveryRoad(DBFileUser& file, Person const& owner, Holdings const& known, Draw& draw);

}  // namespace Velmar
