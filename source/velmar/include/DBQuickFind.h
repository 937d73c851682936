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
  void AddFieldSpec(DBFieldSpec const& field) { mFields.push_back(field); }
  std::vector<DBFieldSpec> const& GetFieldSpecs() const noexcept { return mFields; }
  // Fields in which a word can't be looked for are passed over, also those that the user may not see.
  DBError ParseString(unistring const& text);
  std::vector<Entry> const& GetFindList() const noexcept { return mFinds; }

private:
  DBError AddWord(unistring const& word);
  DBError AddRequest(DBFind& find, DBFieldSpec const& spec, unistring const& word) const;

  DBFileUser& mFileUser;
  Locale const mLocale;
  HBSerialKey<5> const mTable;
  std::vector<DBFieldSpec> mFields;
  std::vector<Entry> mFinds;
};

}  // namespace Velmar
