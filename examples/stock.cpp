// Keeps the stock of a small firm, from the command line. Without arguments it tries itself out.
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <functional>
#include <iomanip>
#include <iostream>
#include <sstream>
#include <thread>

#include "DBFieldCatalog.h"
#include "DBFind.h"
#include "DBPrivileges.h"
#include "DBQuickFind.h"
#include "DBRecordCursor.h"
#include "DBRelation.h"
#include "DBRequestSet.h"
#include "DBSession.h"
#include "DBTable.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBTransaction.h"
#include "DBUserAccount.h"
#include "DBValueListIter.h"
#include "VQL.h"
#include "VaultineController.h"
#include "support/Task.h"
#include "support/Thread.h"

using namespace Velmar;
using Key = HBSerialKey<5>;  // of a table or a field

// Run takes the words of one command apart, makes a Stock that creates or opens the file, calls
// the method for the command and closes the file. The rules for names, places, prices and item
// numbers lie in the fields that Define makes, and the commands lean on them. How many of an item
// there are is not stored, but is the sum of its movements. Failures travel as exceptions to main,
// which prints them and returns 1, or to Trial, which compares them like other output. The engine
// is started before a Stock is made.
constexpr char kUsage[] = R"(Usage: stock [-u NAME PASSWORD] FILE COMMAND ...
  create                    a new file, whose administrator is "Admin" without a password
  add NAME PLACE PRICE      a new item
  import FILE               new items, a line each, with tabs between name, place and price
  move ITEM QUANTITY        into the stock or, below zero, out of it; ITEM is its number
  remove ITEM               with all its movements
  find NAME [QUANTITY]      as you type it: "oak", "=oak", "*lamp", and ">10", "1...5"
  search WORDS              each of them somewhere in the name or the place: "shelf lamp"
  places [BEGINNING]        where items can lie
  report                    what lies where, and what it is worth
  account NAME PASSWORD     for somebody who enters items and movements
  password PASSWORD         for your own account; before "Admin" has one, anybody may do anything
  backup FILE               a new copy, while others go on working
)";

// An error in the words that its user reads. The code tells a program what to do; support/ErrorCodes.h has them all.
struct Failure : std::runtime_error {
  explicit Failure(DBError const& error)
      : std::runtime_error(Describe(error).ToUTF8()), code(error.GetCode()) {}
  int code;

private:
  // An error about a field gets the field's own message if it has one, as "There is no such item",
  // and otherwise the field's name before the general text, as "Name: Field must not be empty".
  // Errors without a field get the general text, and a file that can't be opened tells its own
  // reason.
  static unistring Describe(DBError const& error) {
    if (error == kErrorCannotOpenFile) return error.GetFileOpenErrorMessage();  // which one, and why
    unistring const text = DBError::GetErrorDescriptionString(error);
    DBFieldError const* const detail = DBFieldError::Retrieve(error);
    if (!detail) return text;
    DBField const field(*detail->GetFileUser(), detail->GetFieldSpec());
    unistring const own = field.GetValidationMessage();
    if (!own.empty()) return own;
    return field.GetName() + u": " + text;
  }
};
// Throws instead of leaving the program, so that destructors run on the way out and the trial can
// go on with its next command.
void Try(DBError const& error) {
  if (error != 0) throw Failure(error);
}

// Shows people how far something is that takes long. The shorter works that are part of it have other kinds.
class Progress : public TaskHandler {
public:
  // The handler belongs to the thread, and the destructor sets it to null rather than to an
  // earlier one. So two of these must not overlap on one thread: the end of the inner one would
  // also end the reports of the outer one.
  explicit Progress(int kind) : mKind(kind) { Thread::CurrentThread()->SetTaskHandler(this); }
  ~Progress() override { Thread::CurrentThread()->SetTaskHandler(nullptr); }
  bool Continue(Task& task) override {
    if (task.GetKind() == mKind && task.ShowsProgress()) std::cerr << task.PercentDone() / 100 << " %\r";
    return true;  // false would stop it
  }

private:
  int const mKind;
};

// A record whose fields are asked for by name.
class Record : public DBRecordCursor {
public:
  using DBRecordCursor::DBRecordCursor;

  void Put(DBTransaction& changes, unistring const& name, unistring const& typed) {
    DBField const field = Find(name);
    DBData value;
    Try(value.SetAsText(typed, GetRecordFileUser().GetLocale(), field.GetDataType()));
    Try(PutData(changes, value, DBFieldSpec(GetTableAliasKey(), field.GetKey()), field));
  }
  std::string Get(unistring const& name) const {
    DBField const field = Find(name);
    DBData value;
    Try(GetData(value, DBFieldSpec(GetTableAliasKey(), field.GetKey()), field));
    return value.GetAsText().AsUnistring().ToUTF8();
  }

private:
  DBField Find(unistring const& name) const {
    DBFieldCatalog& fields = GetTableProxy().GetFieldCatalog();
    Key const key = fields.GetKeyByName(name);
    if (key == KUnknown) throw std::runtime_error("There is no field " + name.ToUTF8());
    return DBField(fields, key);
  }
};

// --- A new file ----------------------------------------------------------------------------------------------

Key AddTable(DBSchema& schema, unistring const& name) {
  DBTable table(schema.GetTableCatalog(), KUnknown);
  Try(table.Create());
  Try(table.SetName(name));
  Try(table.Commit());
  Try(schema.GetFieldCatalog(table.GetKey()).Open());
  // This is the table's own key. Where the relation needs an occurrence, Define asks for the first
  // one of this table.
  return table.GetKey();
}

// What else there is to say of a field is said before it is committed.
Key AddField(
    DBFieldCatalog& fields, unistring const& name, DBDataType type,
    std::function<void(DBField&)> const& describe = [](DBField&) {}) {
  DBField field(fields, KUnknown);
  Try(field.Create());
  Try(field.SetName(name));
  field.SetFieldType(DBField::kDataField);
  field.SetDataType(type);
  // Comes after the plain settings so that it can replace them, as Calculated does with the field
  // type, and before the commit, so that its own settings are part of it.
  describe(field);
  Try(field.Commit());
  return field.GetKey();
}
std::function<void(DBField&)> Calculated(unistring const& formula, std::uint32_t options) {
  return [=](DBField& field) {
    field.SetFieldType(DBField::kCalculation);
    field.SetOptions(options);
    Try(field.SetCalculation(DBField::kFieldFormula, KUnknown, Text(formula)));
  };
}
std::function<void(DBField&)> Entered(DBField::EntryVariable variable) {
  return [=](DBField& field) {
    // Nobody types these values: Move puts in an item and a quantity, and the day and the account
    // name come from here.
    field.SetOptions(DBField::kEnterVariable);
    field.SetEntryVariable(variable);
  };
}

void Define(DBFileUser& file) {
  // The list is no part of the schema below. It is made first because the field Place needs its
  // key.
  DBValueList places(file, KUnknown);
  Try(places.Create());
  Try(places.SetName(u"Places"));
  places.SetType(DBValueList::kCustomValues);
  places.SetCustomListData(Text(u"Cellar\rShelf 1\rShelf 2\rYard"));
  Try(places.Commit());

  DBSchema schema(file);  // all of it comes into the file together
  Try(schema.Open());
  Try(schema.GetTableCatalog().Open());
  Try(schema.GetRelationCatalog().Open());
  Key const items = AddTable(schema, u"Items");
  Key const moves = AddTable(schema, u"Moves");
  DBFieldCatalog& itemFields = schema.GetFieldCatalog(items);
  DBFieldCatalog& moveFields = schema.GetFieldCatalog(moves);
  Key const number = AddField(itemFields, u"Number", kDataNumber, [](DBField& field) {
    field.SetOptions(DBField::kEnterSerial);
    field.SetValidationOptions(DBField::kUnique);
  });
  AddField(itemFields, u"Name", kDataText,
           [](DBField& field) { field.SetValidationOptions(DBField::kNotEmpty); });
  AddField(itemFields, u"Place", kDataText, [&](DBField& field) {
    field.SetValidationOptions(DBField::kMemberOfValueList);
    field.SetValidValueListKey(places.GetKey());
  });
  AddField(itemFields, u"Price", kDataNumber,
           [](DBField& field) { field.SetValidationOptions(DBField::kMustBeNumber | DBField::kNotEmpty); });
  Key const item = AddField(moveFields, u"Item", kDataNumber);
  AddField(moveFields, u"Quantity", kDataNumber,
           [](DBField& field) { field.SetValidationOptions(DBField::kMustBeNumber | DBField::kNotEmpty); });
  AddField(moveFields, u"Day", kDataDate, Entered(DBField::kCreationDate));
  AddField(moveFields, u"Who", kDataText, Entered(DBField::kCreatorAccount));

  DBTableAliasCatalog& graph = schema.GetTableAliasCatalog();
  DBRelation relation(schema.GetRelationCatalog(), KUnknown);
  Try(relation.Create());
  Try(relation.SetTables(graph.GetFirstTableAliasKey(items), graph.GetFirstTableAliasKey(moves)));
  relation.AddJoinPredicate(DBJoinPred(DBJoinPred::kJoinEqual, number, item));
  relation.SetOption(DBRelation::kCascadeDeletes, true, true);  // an item takes its movements with it
  Try(relation.Commit());
  // Item is opened a second time because its rule looks through the relation to Items, and the
  // relation could not be made before Item had a key.
  DBField moved(moveFields, item);
  Try(moved.Open());
  moved.SetValidationOptions(DBField::kValidCalculation | DBField::kMustBeNumber | DBField::kNotEmpty);
  // For an item 7 that does not exist, the relation leads to no record, Items::Number is empty and
  // the movement is refused.
  Try(moved.SetCalculation(DBField::kValidationFormula, KUnknown, Text(u"not IsEmpty ( Items::Number )")));
  moved.SetValidationMessage(u"There is no such item");
  Try(moved.Commit());
  // It reads other records, and so is calculated whenever somebody asks.
  AddField(itemFields, u"In stock", kDataNumber, Calculated(u"Sum ( Moves::Quantity )", DBField::kUnstored));
  Try(schema.Commit());
}

// --- The commands --------------------------------------------------------------------------------------------

class Stock {
public:
  Stock(unistring const& path, bool isNew, DBAuthenticationInfo const& login) {
    UniversalPath const place(path);
    if (isNew) {
      Try(mSession.CreateFileUser(mFile, place));
      Define(*mFile);
    } else {
      Try(mSession.OpenFileUser(mFile, place, nullptr, login));
    }
    // With other sessions of this program; other programs get 803 until the file is closed.
    Try(mFile->SetShareable(true));
    // The cursors, finds and field specs of this class go by occurrences of tables, so the keys
    // come from that catalogue. The first occurrence answers to the name of its table.
    DBTableAliasCatalog& graph = mFile->GetTableAliasCatalog();
    mItems = graph.GetKeyByName(u"Items");
    mMoves = graph.GetKeyByName(u"Moves");
  }
  // Closing tells whether all changes have reached the disk.
  void Close() { Try(mSession.CloseFileUser(mFile)); }

  std::string Add(unistring const& name, unistring const& place, unistring const& price) {
    DBTransaction changes;
    Record item(*mFile, mItems);
    Try(item.Create(changes));
    item.Put(changes, u"Name", name);
    item.Put(changes, u"Place", place);
    item.Put(changes, u"Price", price);
    Try(changes.Commit());
    // The number is the file's choice, so it is read back from the record, on which the cursor
    // still stands after the commit.
    return item.Get(u"Number");
  }

  // Some hundred at a time come into the file fast, and take no more memory than these. After an error the items of earlier
  // commits are there.
  void Import(std::ostream& out, std::filesystem::path const& from) {
    constexpr int kAtOnce = 500;
    Progress const progress(0);
    std::ifstream lines(from);
    if (!lines) throw std::runtime_error("There is no such file");
    Task task(0, Task::kCancellable, 0, static_cast<std::int64_t>(std::filesystem::file_size(from)));
    task.Begin(u"Importing");
    DBTransaction changes;
    Record item(*mFile, mItems);
    int count = 0;
    for (std::string line; std::getline(lines, line);) {
      std::istringstream columns(line);
      Try(item.Create(changes));
      for (unistring const field : {u"Name", u"Place", u"Price"}) {
        // A fresh string for each column matters: once the line is used up, getline leaves its
        // string as it was. With one string for all, a line with just "Chair" and "Yard" would get
        // "Yard" as its price too, where now the price is empty and is refused.
        std::string value;
        std::getline(columns, value, '\t');
        item.Put(changes, field, unistring::FromUTF8(value));
      }
      // With 1200 lines this commits after 500 and 1000, and the commit after the loop brings the
      // last 200. Cursor and transaction are used again after a commit.
      if (++count % kAtOnce == 0) Try(changes.Commit());
      // The 1 stands for the line's end, which getline has taken away. "Screw 1", "Cellar" and
      // "0.05" with two tabs are 19 characters, and so 20 bytes of the file. A stopped task ends
      // the import as an error, and the items since the last commit are dropped.
      if (!task.ContinueIncrement(static_cast<std::int64_t>(line.size()) + 1)) Try(DBError(task.GetError()));
    }
    Try(changes.Commit());
    out << count << " items\n";
  }

  void Move(unistring const& number, unistring const& quantity) {
    DBTransaction changes;
    // A movement is a new record, and earlier ones stay as they are. Nothing is written to the
    // item: 12 and then -2 make 10 when its stock is next asked for.
    Record move(*mFile, mMoves);
    Try(move.Create(changes));
    move.Put(changes, u"Item", number);
    move.Put(changes, u"Quantity", quantity);
    Try(changes.Commit());
  }

  void Remove(unistring const& number) {
    DBTransaction changes;
    Record item(*mFile, mItems, FindItem(number));
    Try(item.Delete(changes));
    Try(changes.Commit());
  }

  void Find(std::ostream& out, unistring const& name, unistring const& quantity) {
    List(out, FindItems({{u"Name", name}, {u"In stock", quantity}}));
  }

  void Search(std::ostream& out, unistring const& words) {
    DBQuickFind search(*mFile, mFile->GetLocale(), mItems);
    search.AddFieldSpec(FieldOf(mItems, u"Name"));
    search.AddFieldSpec(FieldOf(mItems, u"Place"));
    Try(search.ParseString(words));
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*mFile, mItems);
    Try(found->Find(search));
    List(out, found);
  }

  void ListPlaces(std::ostream& out, unistring const& beginning) {
    DBValueList const places(*mFile, mFile->GetValueListCatalog().GetKeyByName(u"Places"));
    DBValueListIterPtr const values(places, Record(*mFile, mItems), kDataText, mFile->GetLocale(), true);
    Try(values->GetStatus());
    if (!beginning.empty() && !values->FindSubset(Text(beginning), 0)) return;
    values->GetBeginSubset();
    for (DBData place; values->GetNextPrimaryFromSubset(place);)
      out << place.GetAsText().AsUnistring().ToUTF8() << '\n';
  }

  void Report(std::ostream& out) {
    DBExpressionEnv const env(mFile.get());
    DBRowVect rows;
    // The join has a row for each movement, so items are counted with DISTINCT: a lamp with the
    // movements 12 and -2 counts once, with 10 pieces worth 10 * 24.90 = 249. An item without
    // movements has no row and is left out.
    DBError const error = VQL::ExecuteFileSQL(&env, Text(uR"(
        SELECT i.Place, COUNT(DISTINCT i.Number), SUM(m.Quantity), SUM(m.Quantity * i.Price)
        FROM Items i JOIN Moves m ON m.Item = i.Number
        GROUP BY i.Place ORDER BY i.Place)"),
                                              Text(), DBDataVect(), rows);
    // After an error the first cell of the rows holds its text, so this doesn't go through Try.
    if (error != 0) throw std::runtime_error(rows.At(0).AtAsText(0).AsUnistring().ToUTF8());
    for (std::size_t row = 0; row < rows.Size(); ++row) {
      for (unsigned column = 0; column < 4; ++column)
        out << (column ? "\t" : "") << rows.At(row).AtAsText(column).AsUnistring().ToUTF8();
      out << '\n';
    }
  }

  void AddAccount(unistring const& name, unistring const& password) {
    DBUserAccount account(*mFile, KUnknown);
    Try(account.Create());
    Try(account.SetName(name));
    // Enough to enter items and movements. Making accounts takes full access, so Kim can't add Ann
    // in the trial.
    account.SetPrivilegesKey(DBPrivileges::KDataEntry());
    Try(account.SetPassword(password, false));
    Try(account.Commit());
  }

  void SetPassword(unistring const& password) {
    DBUserAccount account(*mFile, mFile->GetUserAccountKey());
    Try(account.Open());
    Try(account.SetPassword(password, true));
    Try(account.Commit());
  }

  // What is committed before the copy is finished is in it.
  void BackUp(unistring const& copy) {
    Progress const progress(kCopying);
    Try(mFile->Copy(UniversalPath(copy)));
  }

private:
  // The name must be one that Define has given: unlike Record::Find, this doesn't stop at an
  // unknown one.
  DBFieldSpec FieldOf(Key const& table, unistring const& name) const {
    return DBFieldSpec(table, mFile->GetTableProxy(table).GetFieldCatalog().GetKeyByName(name));
  }

  void List(std::ostream& out, std::shared_ptr<DBResultSet> const& items) const {
    DBSortSpec order;
    order.Add(DBSortSpec::Entry(DBSortSpec::Entry::kAscending, FieldOf(mItems, u"Name")));
    Try(items->Sort(order));
    for (Record item(items); item.GetNext();) {
      out << item.Get(u"Number") << '\t' << item.Get(u"Name") << '\t' << item.Get(u"Place") << '\t'
          << item.Get(u"In stock") << '\n';
    }
  }

  // Those that match what somebody types into fields.
  std::shared_ptr<DBResultSet> FindItems(std::vector<std::pair<unistring, unistring>> const& criteria) {
    // This transaction is not committed: the request serves the find and isn't meant to stay.
    DBTransaction typing;
    std::shared_ptr<DBRequestSet> const requests = DBRequestSet::Create(*mFile, mItems);
    DBRequestCursor request(requests);
    Try(request.Create(typing));
    for (auto const& [name, criterion] : criteria) {
      if (criterion.empty()) continue;
      DBFieldSpec const spec = FieldOf(mItems, name);
      DBData value;
      // No data type is given, unlike in Record::Put, because ">5" or "1...5" is a criterion and
      // no number, even for a number field.
      Try(value.SetAsText(criterion, mFile->GetLocale()));
      Try(request.PutData(typing, value, spec, DBField(*mFile, spec)));
    }
    std::shared_ptr<DBResultSet> const found = DBResultSet::Create(*mFile, mItems);
    Try(found->Find(requests));
    return found;
  }
  HBSerialKey<9> FindItem(unistring const& number) {
    // In a find "*" would stand for any item.
    if (number.empty() || number.find_first_not_of(u"0123456789") != unistring::npos)
      throw std::runtime_error("Items have whole numbers");
    // Digits alone also keep out "1...5", which could match several items. As Number is unique,
    // "=2" means one item at most.
    Record item(FindItems({{u"Number", u"=" + number}}));
    // A new cursor stands before the first record, so it has to step once before its key is read.
    item.GetNext();
    return item.GetRowKey();
  }

  // Members are destroyed in reverse order, so mFile lets go of the file before the session ends.
  DBSession mSession;
  std::shared_ptr<DBFileUser> mFile;
  Key mItems;
  Key mMoves;
};

void Run(std::ostream& out, std::vector<unistring> arguments) {
  DBAuthenticationInfo login;
  if (arguments.size() > 3 && arguments[0] == u"-u") {
    login = DBAuthenticationInfo(arguments[1], arguments[2]);
    arguments.erase(arguments.begin(), arguments.begin() + 3);
  }
  if (arguments.size() < 2) throw std::runtime_error(kUsage);
  unistring const path = arguments[0];
  unistring const command = arguments[1];
  std::size_t const count = arguments.size() - 2;
  // Five are the file, the command and up to three words, and those not given become empty. The
  // references below are taken after this because a resize may move the strings. Further words are
  // cut off, but count was taken before and no command accepts more than three.
  arguments.resize(5);
  unistring const &a = arguments[2], &b = arguments[3], &c = arguments[4];
  // The file is opened before the command is looked at, so for a missing file its error comes
  // before any usage text.
  Stock stock(path, command == u"create", login);
  if (command == u"add" && count == 3) {
    out << stock.Add(a, b, c) << '\n';
  } else if (command == u"import" && count == 1) {
    stock.Import(out, a.ToUTF8());
  } else if (command == u"move" && count == 2) {
    stock.Move(a, b);
  } else if (command == u"remove" && count == 1) {
    stock.Remove(a);
  } else if (command == u"find" && (count == 1 || count == 2)) {
    stock.Find(out, a, b);
  } else if (command == u"search" && count == 1) {
    stock.Search(out, a);
  } else if (command == u"places" && count <= 1) {
    stock.ListPlaces(out, a);
  } else if (command == u"report" && count == 0) {
    stock.Report(out);
  } else if (command == u"account" && count == 2) {
    stock.AddAccount(a, b);
  } else if (command == u"password" && count == 1) {
    stock.SetPassword(a);
  } else if (command == u"backup" && count == 1) {
    stock.BackUp(a);
  } else if (command != u"create" || count != 0) {
    // The command "create" has done its work in the constructor and passes by here. Unknown
    // commands, and known ones with the wrong number of words, end up in this branch.
    throw std::runtime_error(kUsage);
  }
  // Reached when the command has succeeded. Left to the destructors, an error in closing would
  // have nowhere to go.
  stock.Close();
}

// --- Trying itself out ---------------------------------------------------------------------------------------

// Runs commands as they would be typed, and compares what they print.
class Trial {
public:
  Trial() : mFolder(std::filesystem::temp_directory_path() / ("stock" + std::to_string(getpid()))) {
    std::filesystem::create_directory(mFolder);
  }
  ~Trial() { std::filesystem::remove_all(mFolder); }

  void Expect(std::string const& command, std::string const& expected) {
    std::string const printed = Print(command);
    std::cout << "stock " << command << '\n' << printed;
    if (printed == expected) return;
    std::cout << "expected:\n" << expected;
    mHasFailed = true;
  }
  // Touches no member but the constant mFolder, so the second thread in TryOut can call it while
  // Expect runs. Expect itself writes mHasFailed and std::cout, and stays on the main thread.
  std::string Print(std::string const& command) {
    std::ostringstream out;
    std::vector<unistring> arguments;
    std::istringstream words(command);
    for (std::string word; words >> std::quoted(word);) {
      arguments.push_back(word.ends_with(".jkd12") ? GetPath(word) : unistring::FromUTF8(word));
    }
    try {
      Run(out, arguments);
    } catch (std::exception const& error) {
      // An error becomes part of what is printed, so expected failures are compared like results.
      out << error.what() << '\n';
    }
    return out.str();
  }
  unistring GetPath(std::string const& name) const { return unistring::FromUTF8((mFolder / name).string()); }
  bool HasFailed() const noexcept { return mHasFailed; }

private:
  std::filesystem::path const mFolder;
  bool mHasFailed = false;
};

// The commands build on each other: item numbers, stock and accounts come from the lines before,
// so a new line in the middle can change what later ones must expect. The result is 0, the exit
// status of success, if nothing differed.
int TryOut() {
  Trial trial;
  trial.Expect("stock.jkd12 create", "");
  trial.Expect("stock.jkd12 add \"Desk lamp\" \"Shelf 1\" 24.90", "1\n");
  trial.Expect("stock.jkd12 add \"Oak table\" Yard 310", "2\n");
  trial.Expect("stock.jkd12 add Oakum Cellar 3.50", "3\n");
  trial.Expect("stock.jkd12 add \"\" Yard 1", "Name: Field must not be empty\n");
  trial.Expect("stock.jkd12 add Chair Attic 35", "Place: Value is not in the value list\n");
  trial.Expect("stock.jkd12 places sh", "Shelf 1\nShelf 2\n");
  trial.Expect("stock.jkd12 account Kim secret", "");
  trial.Expect("-u Kim secret stock.jkd12 move 1 12", "");
  trial.Expect("-u Kim secret stock.jkd12 move 2 3", "");
  trial.Expect("-u Kim secret stock.jkd12 move 1 -2", "");
  trial.Expect("-u Kim secret stock.jkd12 account Ann secret",
               "Structure of the database can't be changed without full access\n");
  trial.Expect("-u Kim wrong stock.jkd12 report", "Account name or password is wrong\n");
  for (std::string const item : {"7", "1a", "*"})
    trial.Expect("stock.jkd12 move " + item + " 1", "There is no such item\n");
  trial.Expect("stock.jkd12 remove *", "Items have whole numbers\n");
  trial.Expect("stock.jkd12 find oak", "2\tOak table\tYard\t3\n3\tOakum\tCellar\t\n");
  trial.Expect("stock.jkd12 find *lamp >5", "1\tDesk lamp\tShelf 1\t10\n");
  trial.Expect("stock.jkd12 search \"shelf lamp\"", "1\tDesk lamp\tShelf 1\t10\n");
  trial.Expect("stock.jkd12 report", "Shelf 1\t1\t10\t249\nYard\t1\t3\t930\n");
  trial.Expect("stock.jkd12 remove 2", "");
  {
    std::ofstream items(trial.GetPath("items").ToUTF8());
    for (int i = 1; i <= 1200; ++i) items << "Screw " << i << "\tCellar\t0.05\n";
  }
  trial.Expect("stock.jkd12 import " + trial.GetPath("items").ToUTF8(), "1200 items\n");
  // Items 1 to 3 were added and the two refused ones used up 4 and 5, so the import starts at 6
  // and its last item is 1205.
  trial.Expect("stock.jkd12 find \"Screw 1200\"", "1205\tScrew 1200\tCellar\t\n");
  {
    // While somebody shares the file, others of this program can open it.
    Stock open(trial.GetPath("stock.jkd12"), false, DBAuthenticationInfo());
    std::thread kim([&] {
      for (int i = 0; i < 40; ++i) trial.Print("-u Kim secret stock.jkd12 move 1 1");
    });
    for (std::string const copy : {"monday", "tuesday", "today"})
      trial.Expect("stock.jkd12 backup " + copy + ".jkd12", "");
    trial.Expect("stock.jkd12 backup today.jkd12", "File already exists\n");
    // Later lines need all 40 movements, and the thread uses trial, so it has to end here first.
    kim.join();
    open.Close();
  }
  // How many of Kim's movements this copy holds depends on timing, so it is asked for something
  // that they don't change.
  trial.Expect("today.jkd12 places y", "Yard\n");
  // The 10 from before and Kim's 40 make 50, worth 50 * 24.90 = 1245. The table was removed with
  // its movements, and the screws have none.
  trial.Expect("stock.jkd12 report", "Shelf 1\t1\t50\t1245\n");
  trial.Expect("stock.jkd12 password \"new one\"", "");
  trial.Expect("stock.jkd12 report", "Account name or password is wrong\n");
  trial.Expect("-u Admin \"new one\" stock.jkd12 search \"lamp shelf\"", "1\tDesk lamp\tShelf 1\t50\n");
  trial.Expect("none.jkd12 report", "\"none.jkd12\" could not be opened. It does not exist.\n");
  return trial.HasFailed();
}

int main(int count, char** arguments) {
  // The trial types its prices so. People do it as is usual in their language.
  if (count == 1) setenv("LC_ALL", "C", 1);
  VaultineController engine;
  // With a cache of 64 MB, and a log: what is committed survives kills and power cuts.
  if (!engine.Start(true, 64 << 10, nullptr, true, true)) return 1;
  if (count == 1) return TryOut();
  try {
    std::vector<unistring> words;
    for (int i = 1; i < count; ++i) words.push_back(unistring::FromUTF8(arguments[i]));
    Run(std::cout, words);
  } catch (std::exception const& error) {
    // Errors go to std::cerr, so that a script reading the output doesn't take them for results.
    std::cerr << error.what() << '\n';
    return 1;
  }
}
