// A gallery fetches its works and their pictures from a web site, and shows them to visitors on other machines:
// `gallery FILE URL [PORT]` until its input ends, and `gallery qnnet:/HOST[:PORT]/FILE NAME PASSWORD` for each of these.
#include <cstdlib>
#include <iostream>

#include "DBBinaryDataReceiver.h"
#include "DBFieldCatalog.h"
#include "DBPrivilegeExtensions.h"
#include "DBPrivileges.h"
#include "DBRecordCursor.h"
#include "DBSession.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTransaction.h"
#include "DBUserAccount.h"
#include "QNURLConnection.h"
#include "RCNetworkStack.h"
#include "VQL.h"
#include "VaultineController.h"

using namespace Velmar;
using Key = HBSerialKey<5>;  // of a table or a field

void Try(DBError const& error) {
  if (error == 0) return;
  std::cerr << DBError::GetErrorDescriptionString(error).ToUTF8() << '\n';
  std::exit(1);
}

DBRecordCursor GoToWorks(DBFileUser& file) {
  return DBRecordCursor(file, Key(file.GetTableAliasCatalog().GetKeyByName(u"Works")));
}

void Put(DBTransaction& changes, DBRecordCursor& work, unistring const& name, DBData& value) {
  DBFieldCatalog& fields = work.GetTableProxy().GetFieldCatalog();
  DBField const field(fields, fields.GetKeyByName(name));
  Try(work.PutData(changes, value, DBFieldSpec(work.GetTableAliasKey(), field.GetKey()), field));
}

void Fetch(unistring const& url, IQNURLConnectionDelegate& receiver) {
  QNURLRequest request(url, 10, true);
  request.SetCURLOptions(
      std::string("--fail --location"));  // or a page that says "not found", or "moved", would be the picture
  Try(QNURLConnection::SendSynchronousRequest(&request, &receiver, true));
}

DBData FetchPicture(unistring const& url) {
  DBBinaryData fetched;  // bytes without a name or a size
  DBBinaryDataReceiver receiver(url, &fetched);
  Fetch(url, receiver);
  ByteBuffer bytes;
  Try(fetched.GetContent(bytes));
  DBData picture;
  Try(picture.GetBinaryData(true).LoadFromByteBuffer(bytes, receiver.GetSuggestedFileName()));
  return picture;
}

// The list has a line for each work: title, price and the file of its picture, with tabs between them.
void Fill(DBFileUser& file, unistring const& url) {
  DBExpressionEnv const formulas(&file, KUnknown);
  DBData done;
  Try(VQL::ExecuteFileSQLTextResult(&formulas,
                                    Text(u"CREATE TABLE Works (Title VARCHAR, Price DECIMAL, Picture BLOB)"),
                                    Text(), {}, done, u'\t', u'\n'));
  TextDataReceiver page(url);
  Fetch(url, page);
  Text list;
  Try(page.GetText(list, true));
  DBTransaction changes;
  DBRecordCursor work = GoToWorks(file);
  for (unistring const& line : list.AsUnistring().Tokenize(u"\r\n")) {
    std::vector<unistring> const parts = line.Tokenize(u"\t");
    if (parts.size() != 3) continue;
    DBData title, price, picture = FetchPicture(url.substr(0, url.rfind(u'/') + 1) + parts[2]);
    Try(title.SetAsText(parts[0], file.GetLocale()));
    // 1200.50, in a file of any language.
    Try(price.SetAsText(parts[1], Locale(Locale::kExact), kDataNumber));
    Try(work.Create(changes));
    Put(changes, work, u"Title", title);
    Put(changes, work, u"Price", price);
    Put(changes, work, u"Picture", picture);
  }
  Try(changes.Commit());
}

void AddAccount(DBFileUser& file, unistring const& name, unistring const& password,
                HBSerialKey<7> const& rights) {
  DBUserAccount account(file, KUnknown);
  Try(account.Create());
  Try(account.SetName(name));
  Try(account.SetPassword(password, false));
  account.SetPrivilegesKey(rights);
  account.SetEnabled(true);
  Try(account.Commit());
}

// Curators may change what is there. Visitors see it, but no prices.
void AddPeople(DBFileUser& file) {
  DBRecordCursor const works = GoToWorks(file);
  DBPrivileges visitors(file, KUnknown);
  Try(visitors.Create());
  Try(visitors.SetName(u"Visitors"));
  DBAccess access;
  access.SetRowAccessLevel(DBAccess::kView, DBAccess::kAllRows);
  access.SetDefaultFieldAccess(DBAccessLevel::kReadOnly);
  visitors.SetTableAccess(works.GetBaseTableKey(), access);
  visitors.SetFieldAccess(works.GetBaseTableKey(),
                          works.GetTableProxy().GetFieldCatalog().GetKeyByName(u"Price"),
                          DBAccessLevel::kNone);
  Try(visitors.Commit());
  AddAccount(file, u"Curator", u"brush", DBPrivileges::KDataEntry());
  AddAccount(file, u"Visitor", u"", visitors.GetKey());
  DBPrivilegeExtensions elsewhere(file, DBPrivilegeExtensions::kApp);
  Try(elsewhere.Open());
  // They may come from other machines. The administrator, who has no password here, may not.
  elsewhere.AddPrivilegeSet(DBPrivileges::KDataEntry());
  elsewhere.AddPrivilegeSet(visitors.GetKey());
  Try(elsewhere.Commit());
}

void Visit(DBFileUser& file) {
  DBRecordCursor work = GoToWorks(file);
  DBFieldCatalog& fields = work.GetTableProxy().GetFieldCatalog();
  DBField const picture(fields, fields.GetKeyByName(u"Picture"));
  DBExpressionEnv formulas(&file, work.GetTableAliasKey());
  formulas.SetCursors(&work, nullptr);
  while (work.GetNext()) {
    DBData title, price, shown;
    Try(formulas.Evaluate(Text(u"Title"), title));
    bool const maySeePrice = formulas.Evaluate(Text(u"Price"), price) == 0;
    Try(work.GetData(shown, DBFieldSpec(work.GetTableAliasKey(), picture.GetKey()), picture));
    CoordSize const size = shown.GetBinaryData().GetImageDimensions(DBBinaryData::kInPixels);
    std::cout << title.GetAsText().AsUnistring().ToUTF8() << ", " << size.width << " x " << size.height
              << ", " << (maySeePrice ? price.GetAsText().AsUnistring().ToUTF8() : "not for sale") << '\n';
  }
}

int main(int count, char** arguments) {
  if (count < 3)
    return std::cerr << "Usage: gallery FILE URL [PORT], or gallery qnnet:/HOST[:PORT]/FILE NAME PASSWORD\n",
           2;
  unistring const where = unistring::FromUTF8(arguments[1]);
  UniversalPath path;
  if (!path.SetUserEntryFormat(where)) path = UniversalPath(where);  // without a kind it is the system's own
  VaultineController engine;
  engine.Start(true, 64 << 10, nullptr, false, false);
  DBSession session;
  std::shared_ptr<DBFileUser> file;
  if (path.IsHosted()) {
    unistring const password = count > 3 ? unistring::FromUTF8(arguments[3]) : unistring();
    Try(session.OpenFileUser(file, path, nullptr, {unistring::FromUTF8(arguments[2]), password}));
    Visit(*file);
    return 0;
  }
  Try(session.CreateFileUser(file, path));
  Fill(*file, unistring::FromUTF8(arguments[2]));
  AddPeople(*file);
  if (count > 3) RCNetworkStack::SetListeningPort(static_cast<std::uint16_t>(std::atoi(arguments[3])));
  Try(file->SetShareable(true));
  std::cout << "The gallery is at port " << RCNetworkStack::GetListeningPort() << std::endl;
  while (std::cin.get() != EOF) {
  }
}
