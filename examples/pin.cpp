// Puts a note on the board that board.cpp keeps on another machine, and shows all of them:
// `pin qnnet:/desk.example.com/Board PASSWORD NAME NOTE`.
#include <cstdlib>
#include <iostream>

#include "DBSession.h"
#include "VQL.h"
#include "VaultineController.h"

using namespace Velmar;

void Try(DBError const& error) {
  if (error == 0) return;
  std::cerr << DBError::GetErrorDescriptionString(error).ToUTF8() << '\n';
  std::exit(1);
}

int main(int count, char** arguments) {
  UniversalPath path;
  if (count < 5 || !path.SetUserEntryFormat(unistring::FromUTF8(arguments[1])))
    return std::cerr << "Usage: pin qnnet:/HOST[:PORT]/FILE PASSWORD NAME NOTE\n", 2;
  VaultineController engine;
  engine.Start(true, 64 << 10, nullptr, false, false);
  DBSession session(DBAuthenticationInfo(u"Admin", unistring::FromUTF8(arguments[2])));
  std::shared_ptr<DBFileUser> file;
  Try(session.OpenFileUser(file, path));  // from here on it is a file like any other
  DBExpressionEnv const formulas(file.get(), KUnknown);
  DBDataVect note;
  for (int i : {3, 4}) {
    DBData value;
    Try(value.SetAsText(unistring::FromUTF8(arguments[i]), file->GetLocale()));
    note.PushBack(value);
  }
  DBData notes;
  Try(VQL::ExecuteFileSQLTextResult(&formulas, Text(u"INSERT INTO Notes VALUES (?, ?)"), Text(), note, notes,
                                    u'\t', u'\n'));
  Try(VQL::ExecuteFileSQLTextResult(&formulas, Text(u"SELECT Author, Note FROM Notes"), Text(), {}, notes,
                                    u'\t', u'\n'));
  std::cout << notes.GetAsText().AsUnistring().ToUTF8() << '\n';
}
