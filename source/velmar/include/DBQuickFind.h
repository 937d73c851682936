#pragma once

#include <memory>
#include <vector>

#include "DBFind.h"
#include "support/Locale.h"

namespace Velmar {

// Looks for each word of a text in several fields: a record must have every word, in whatever field. Signs
// that have a meaning in finds stand for themselves, but a phrase in quotes is one word.
//
// Spaces part the words, and each is found where a word of a value begins with it: "tab" in "Oak table". Japanese and Chinese are
// written without spaces: where one of them is the field's index language (DBField::SetIndexLanguage; the file's, unless it has its
// own), their words are found anywhere in a value, "港区" in "東京都港区", and in other fields only where a value or a word begins.
class VELMAR_EXPORT DBQuickFind {
public:
  struct Entry {
    unistring searchTerm;
    std::shared_ptr<DBFind> find;  // copies share it
  };
  // The locale is that of the text.
  DBQuickFind(DBFileUser& fileUser, Locale const& locale, HBSerialKey<5> const& table)
      : mFileUser(fileUser), mLocale(locale), mTable(table) {}
  DBFileUser& GetFileUser() const noexcept { return mFileUser; }
  HBSerialKey<5> const& GetTable() const noexcept { return mTable; }
  void AddFieldSpec(DBFieldSpec const& field);  // for the words that follow
  std::vector<DBFieldSpec> const& GetFieldSpecs() const noexcept { return mFields; }
  // Fields in which a word can't be looked for are passed over, also those that the user may not see.
  DBError ParseString(unistring const& text);
  std::vector<Entry> const& GetFindList() const noexcept { return mFinds; }
  // Makes the finds anew when fields have changed since: a word is looked for by their types and languages. DBResultSet::Find does so
  // by itself, for a copy.
  DBError FollowFields();

private:
  std::uint32_t GetSchemaVersion(DBFieldSpec const& field) const;
  DBError AddWord(unistring const& word);
  DBError AddRequest(DBFind& find, DBFieldSpec const& spec, unistring const& word) const;

  DBFileUser& mFileUser;
  Locale const mLocale;
  HBSerialKey<5> const mTable;
  std::vector<DBFieldSpec> mFields;
  std::vector<unistring> mWords;  // also those that can't be looked for now
  std::vector<Entry> mFinds;
  std::uint32_t mSchemaVersion = 0;  // by which they were made
};

}  // namespace Velmar
