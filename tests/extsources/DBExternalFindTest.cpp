#include <random>

#include "ExternalTables.h"

namespace Velmar {

// The database and the engine find the same records: beside each external table stands one of the file with the same values.
class DBExternalFindTest : public ExternalTables {
protected:
  struct Column {
    char16_t const* name;
    DBDataType type;
  };
  // A table of the file itself.
  HBSerialKey<5> MakeOwn(char16_t const* name, std::vector<Column> const& columns) {
    DBSchema schema(*file);
    EXPECT_EQ(schema.Open(), 0);
    EXPECT_EQ(schema.GetTableCatalog().Open(), 0);
    DBTable table(schema.GetTableCatalog(), KUnknown);
    EXPECT_EQ(table.Create(), 0);
    EXPECT_EQ(table.SetName(name), 0);
    EXPECT_EQ(table.Commit(), 0);
    DBFieldCatalog& fields = schema.GetFieldCatalog(table.GetKey());
    EXPECT_EQ(fields.Open(), 0);
    for (Column const& column : columns) {
      DBField field(fields, KUnknown);
      EXPECT_EQ(field.Create(), 0);
      EXPECT_EQ(field.SetName(column.name), 0);
      field.SetFieldType(DBField::kDataField);
      field.SetDataType(column.type);
      EXPECT_EQ(field.Commit(), 0);
    }
    EXPECT_EQ(schema.GetTableAliasCatalog().Open(), 0);
    HBSerialKey<5> const occurrence(schema.GetTableAliasCatalog().GetFirstTableAliasKey(table.GetKey()));
    EXPECT_EQ(schema.Commit(), 0);
    return occurrence;
  }
  void Copy(HBSerialKey<5> const& from, HBSerialKey<5> const& to, std::vector<Column> const& columns) {
    DBTransaction changes;
    for (DBRecordCursor source(*file, from); source.GetNext();) {
      DBRecordCursor copy(*file, to);
      ASSERT_EQ(copy.Create(changes), 0);
      for (Column const& column : columns)
        EXPECT_EQ(Put(changes, copy, column.name, unistring::FromUTF8(Get(source, column.name))), 0);
    }
    ASSERT_EQ(changes.Commit(), 0);
  }
  template <class Set>
  std::string GetIds(Set const& set) const {
    std::vector<int> ids;
    for (DBRecordCursor row(set); row.GetNext();) ids.push_back(std::stoi(Get(row, u"id")));
    std::sort(ids.begin(), ids.end());
    std::string text;
    for (int const id : ids) text += std::to_string(id) + ' ';
    return text;
  }
  std::string Find(HBSerialKey<5> const& table, char16_t const* name, unistring const& criterion) {
    DBFieldCatalog& fields = file->GetTableProxy(table).GetFieldCatalog();
    DBTransaction typing;
    auto const requests = DBRequestSet::Create(*file, table);
    DBRequestCursor request(requests);
    EXPECT_EQ(request.Create(typing), 0);
    DBFieldSpec const spec(table, HBSerialKey<5>(fields.GetKeyByName(name)));
    DBData value;
    static_cast<void>(value.SetAsText(criterion, file->GetLocale()));
    if (DBError const error = request.PutData(typing, value, spec, DBField(*file, spec)); error != 0)
      return "#" + std::to_string(error.GetCode());
    auto const found = DBResultSet::Create(*file, table);
    if (DBError const error = found->Find(requests); error != 0) return "#" + std::to_string(error.GetCode());
    return GetIds(found);
  }
};

TEST_F(DBExternalFindTest, FindsTheSameTexts) {
  std::vector<Column> const columns = {{u"id", kDataNumber}, {u"v", kDataText}};
  char16_t const* const kWords[] = {u"abc",        u"ABC",        u"Łódź",
                                    u"lodz",       u"Straße",     u"strasse",
                                    u"été",        u"ete",        u"e\u0301te\u0301",
                                    u"ａｂｃ",     u"東京",       u"東",
                                    u"とうきょう", u"トウキョウ", u"ﾄｳｷｮｳ",
                                    u"Москва",     u"москва",     u"O'Brien",
                                    u"a-b",        u"a b",        u"50%",
                                    u"_x",         u"\\",         u"a\\b",
                                    u"12",         u"1,5",        u"x/y",
                                    u"😀",          u"æon",        u"aeon",
                                    u"Müller",     u"mueller",    u"muller",
                                    u"İstanbul",   u"istanbul",   u"café",
                                    u"CAFÉ",       u"don't",      u"l'été",
                                    u"[ab]"};
  std::mt19937 random(7);
  auto const pick = [&](auto const& list) { return unistring(list[random() % std::size(list)]); };
  char const* const kCollations[] = {"utf8mb4_general_ci", "utf8mb4_unicode_ci", "utf8mb4_bin",
                                     "latin1_swedish_ci"};
  for (char const* const collation : kCollations) {
    std::string const name =
        std::string(collation).substr(0, 9) + std::to_string(std::string(collation).size());
    std::string statement = "USE shop; SET sql_mode=''; CREATE TABLE " + name +
                            "(id INT PRIMARY KEY, v VARCHAR(80) COLLATE " + collation + "); INSERT INTO " +
                            name + " VALUES(0, NULL), (1000, '')";
    std::size_t id = 0;
    auto const add = [&](unistring const& value) {
      std::string text;
      for (char const c : value.ToUTF8())
        text += (c == '\'' || c == '\\' ? std::string("\\") : std::string()) + c;
      statement += ", (" + std::to_string(++id) + ", '" + text + "')";
    };
    for (char16_t const* const word : kWords) add(word);
    for (int i = 0; i < 60; ++i) add(pick(kWords) + (i % 3 == 0 ? u"\r" : u" ") + pick(kWords));
    server.Run(statement);
    HBSerialKey<5> const there = Import(unistring::FromUTF8(name).c_str());
    HBSerialKey<5> const here = MakeOwn(unistring::FromUTF8("own" + name).c_str(), columns);
    Copy(there, here, columns);
    std::vector<unistring> criteria = {u"=", u"*", u"!", u"==", u"\"\"", u"@", u"#"};
    char16_t const* const kForms[] = {u"%",   u"==%", u"=%", u"*%", u"%*",    u"*%*",    u"\"%\"",
                                      u"\"%", u"@%",  u">%", u"≤%", u"%...x", u"*\"%\"*"};
    for (char16_t const* const word : kWords) {
      for (char16_t const* const form : kForms) {
        unistring criterion;
        for (char16_t const c : unistring(form)) criterion += c == u'%' ? unistring(word) : unistring(1, c);
        criteria.push_back(criterion);
      }
    }
    for (unistring const& criterion : criteria) {
      EXPECT_EQ(Find(there, u"v", criterion), Find(here, u"v", criterion))
          << collation << ": " << criterion.ToUTF8();
    }
  }
}

}  // namespace Velmar
