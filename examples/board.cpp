// A notice board for the whole office: `board FILE PASSWORD [PORT]` keeps it until its input ends, and pin.cpp puts notes there from
// any machine.
#include <cstdlib>
#include <iostream>

#include "DBSession.h"
#include "DBUserAccount.h"
#include "RCNetworkStack.h"
#include "VQL.h"
#include "VaultineController.h"

using namespace Velmar;

void Try(DBError const& error) {
  if (error == 0) return;
  std::cerr << DBError::GetErrorDescriptionString(error).ToUTF8() << '\n';
  std::exit(1);
}

int main(int count, char** arguments) {
  if (count < 3) return std::cerr << "Usage: board FILE PASSWORD [PORT]\n", 2;
  UniversalPath const path(unistring::FromUTF8(arguments[1]));
  unistring const password = unistring::FromUTF8(arguments[2]);
  VaultineController engine;
  // With a log: a note that somebody has pinned stays, whatever happens to this program.
  engine.Start(true, 64 << 10, nullptr, true, true);
  DBSession session(DBAuthenticationInfo(u"Admin", password));
  std::shared_ptr<DBFileUser> file;
  if (session.OpenFileUser(file, path) != 0) {
    Try(session.CreateFileUser(file, path));
    DBUserAccount administrator(*file, u"Admin");
    Try(administrator.Open());
    Try(administrator.SetPassword(password, false));
    Try(administrator.Commit());
    DBExpressionEnv const formulas(file.get(), KUnknown);
    DBData done;
    Try(VQL::ExecuteFileSQLTextResult(&formulas, Text(u"CREATE TABLE Notes (Author VARCHAR, Note VARCHAR)"),
                                      Text(), {}, done, u'\t', u'\n'));
  }
  if (count > 3) RCNetworkStack::SetListeningPort(static_cast<std::uint16_t>(std::atoi(arguments[3])));
  file->EnableQnappWithFullAccess();  // administrators may come from elsewhere: give them a password before
  Try(file->SetShareable(true));
  std::cout << "The board is at port " << RCNetworkStack::GetListeningPort() << std::endl;
  while (std::cin.get() != EOF) {
  }
  file->Disconnect(u"The office closes.", true);  // whoever still reads there is told
}
