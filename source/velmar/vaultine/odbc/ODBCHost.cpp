#include "vaultine/odbc/ODBCHost.h"

#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <set>

#include "HBStreams.h"
#include "ODBCQuery.h"
#include "support/Unicode.h"
#include "vaultine/odbc/ODBCResultWatch.h"
#include "vaultine/odbc/OdbcApi.h"

namespace QNODBC {

using namespace Velmar;

// --- Statements --------------------------------------------------------------------------------------------

void ODBCRequest::Write(std::uint32_t connection, SwapOStream& stream) const {
  stream.Put(connection);
  stream.Put(static_cast<std::uint16_t>(operation));
  for (unistring const& text : texts) stream.Put(text);
  for (std::uint16_t const number : numbers) stream.Put(number);
  for (unistring const& value : values) stream.Put(value);
}

bool ODBCRequest::Read(std::uint32_t& connection, SwapIStream& stream) {
  stream.Get(connection);
  operation = static_cast<Operation>(stream.Get<std::uint16_t>());
  for (unistring& text : texts) stream.Get(text);
  for (std::uint16_t& number : numbers) stream.Get(number);
  while (!stream.HasFailed() && stream.Peek() >= 0) stream.Get(values.emplace_back());
  return !stream.HasFailed();
}

namespace {

// A text, or a name in quotes. Only some databases take a backslash for a letter like others: elsewhere it may change what a quote
// means.
bool SkipQuoted(unistring const& text, std::size_t& at, bool areLetters) {
  char16_t const end = text[at];
  std::size_t backslashes = 0;
  while (++at < text.size()) {
    if (text[at] == end) return areLetters || backslashes % 2 == 0;
    backslashes = text[at] == u'\\' ? backslashes + 1 : 0;
  }
  return false;
}

// A name, in which SQL Server takes two brackets for one. Where it may be an index of an array, text and names go on in it as elsewhere,
// and it must have none.
bool SkipBrackets(unistring const& text, std::size_t& at, bool isName) {
  while (++at < text.size()) {
    if (text[at] == u']') {
      if (!isName || at + 1 == text.size() || text[at + 1] != u']') return true;
      ++at;
    } else if (!isName && unistring(u"'\"`[;-/#$").find(text[at]) != unistring::npos) {
      return false;
    }
  }
  return false;
}

}  // namespace

// SQL Server takes several statements with nothing between them. What a SELECT locks others can't change.
bool ODBCRequest::OnlyReads(ODBCConnection const& connection) const {
  static auto const& kOthers = *new unistring(
      u" ALTER BACKUP BEGIN BULK CALL CREATE DBCC DECLARE DELETE DENY DROP EXEC EXECUTE GRANT INSERT INTO "
      u"KILL "
      u"MERGE OPENDATASOURCE OPENQUERY OPENROWSET RECONFIGURE RESTORE REVOKE SET SHUTDOWN TRUNCATE UPDATE "
      u"UPDATETEXT USE WRITETEXT "
      u"HOLDLOCK PAGLOCK REPEATABLEREAD ROWLOCK SERIALIZABLE TABLOCK TABLOCKX UPDLOCK XLOCK ");
  static auto const& kBeforeShare =
      *new unistring(u" FOR IN KEY ");  // which is the name of many columns, too
  if (operation != kExecute && operation != kPrepareAndExecute) return true;
  constexpr auto isWord = [](char16_t c) {
    return (c >= u'0' && c <= u'9') || (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z') || c == u'_';
  };
  unistring const& text = texts[0];
  bool isFirst = true;
  unistring former;
  for (std::size_t at = 0; at < text.size(); ++at) {
    char16_t const c = text[at];
    bool const isComment =
        (c == u'-' || c == u'/') && at + 1 < text.size() && (text[at + 1] == c || text[at + 1] == u'*');
    if (isComment || c == u';' || c == u'#' || c == u'$') return false;
    if (c == u'[') {
      if (!SkipBrackets(text, at, connection.IsMSSQLServer())) return false;
    } else if (c == u'\'' || c == u'"' || c == u'`') {
      if (!SkipQuoted(text, at, connection.IsOracle() || connection.IsMSSQLServer())) return false;
    } else if (isWord(c)) {
      unistring word(1, Unicode::ToUpper(c));
      for (; at + 1 < text.size() && isWord(text[at + 1]); ++at) word += Unicode::ToUpper(text[at + 1]);
      auto const isOther = [&](std::size_t begin) {
        return kOthers.find(u" " + word.substr(begin) + u" ") != unistring::npos;
      };
      if (isFirst ? word != u"SELECT" : isOther(0)) return false;
      // A number ends where a word begins.
      for (std::size_t i = 1; c <= u'9' && i < word.size(); ++i) {
        if (word[i] > u'9' && isOther(i)) return false;
      }
      // Oracle's q'[it's]' ends elsewhere than other texts.
      if ((word == u"Q" || word == u"NQ") && at + 1 < text.size() && text[at + 1] == u'\'') return false;
      if (word == u"SHARE" && kBeforeShare.find(u" " + former + u" ") != unistring::npos) return false;
      former = word;
      isFirst = false;
    }
  }
  return !isFirst;
}

// MySQL's LOAD has the driver send a file of its own machine, and a server that lies gets another one than the statement names.
bool ODBCRequest::SendsFiles() const {
  if (operation != kExecute && operation != kPrepareAndExecute) return false;
  constexpr auto isLetter = [](char16_t c) { return (c >= u'A' && c <= u'Z') || (c >= u'a' && c <= u'z'); };
  unistring const& text = texts[0];
  auto const skipTo = [&](std::size_t at, char16_t const* end) {
    return std::min(text.find(end, at), text.size());
  };
  for (std::size_t at = 0; at < text.size(); ++at) {
    if (text.compare(at, 3, u"/*!") == 0 || text.compare(at, 4, u"/*M!") == 0) {
      at = text.find(u'!', at);  // what stands in these is part of the statement
    } else if (text.compare(at, 2, u"/*") == 0) {
      at = skipTo(at + 2, u"*/") + 1;
    } else if (text[at] == u'#' || text.compare(at, 2, u"--") == 0) {
      at = skipTo(at, u"\n");
    } else if (isLetter(text[at])) {
      std::size_t end = at;
      while (end < text.size() && isLetter(text[end])) ++end;
      return unistring(text.substr(at, end - at)).CaseInsensitiveEqual(u"LOAD");
    }
  }
  return false;
}

DBError ODBCRequest::Run(ODBCConnection& connection, HBPosition& batch,
                         std::function<bool()> const& isWanted) const {
  auto const query = std::make_shared<ODBCQuery>(connection);
  query->mIsOfGuest = true;
  bool const isLimited = operation == kExecute && !texts[1].empty();
  long long const most = isLimited ? texts[1].StringToNum() : -1;
  auto run = [*this, query, most]() -> DBError {
    switch (operation) {
      case kColumnInfo:
        return query->ColumnInfoOnly(texts[0], texts[1], texts[2]);
      case kExecute:
        return query->ExecuteDirect(texts[0], most);
      case kStatistics:
        return query->Statistics(texts[0], texts[1], texts[2], numbers[1], numbers[2]);
      case kPrimaryKeys:
        return query->PrimaryKeys(texts[0], texts[1], texts[2]);
      case kTables:
        return query->Tables(texts[0], texts[1], texts[2], texts[3]);
      case kSpecialColumns:
        return query->SpecialColumns(static_cast<short>(numbers[0]), texts[0], texts[1], texts[2], numbers[1],
                                     numbers[2]);
      case kColumns:
        return query->Columns(texts[0], texts[1], texts[2], texts[3]);
      case kPrepareAndExecute: {
        std::vector<unistring> parameters = values;
        parameters.resize(numbers[2]);
        return query->PrepareAndExecute(texts[0], parameters);
      }
      default:
        return kErrorNotPossible;
    }
  };
  if (DBError const error = ODBCResultWatch::Await(std::move(run), isWanted); error != 0) return error;
  DBError const error = query->BatchResults(batch, most, numbers[2]);
  if (error != 0 || !query->mMayHaveMore) return error;
  return ODBCResultWatch::Await([query] { return query->HearRest(); }, isWanted);
}

// --- Connection strings ------------------------------------------------------------------------------------

namespace {

struct Setting {
  unistring key;
  unistring value;
  bool isQuoted = false;
};

// "KEY=value;KEY={value with ; in it}". False for what drivers and their manager may read in several ways.
bool ReadSettings(unistring const& text, std::vector<Setting>& settings) {
  constexpr auto isOdd = [](char16_t c) { return c < u' ' || c == u'{' || c == u'}'; };
  for (std::size_t at = 0; at < text.size(); ++at) {
    std::size_t const equals = text.find(u'=', at);
    if (equals == unistring::npos) return text.find_first_not_of(u' ', at) == unistring::npos;
    Setting& setting = settings.emplace_back();
    setting.key = text.substr(at, equals - at);
    bool const isQuoted = setting.isQuoted = equals + 1 < text.size() && text[equals + 1] == u'{';
    std::size_t const begin = equals + 1 + isQuoted;
    std::size_t const end = std::min(text.find(isQuoted ? u'}' : u';', begin), text.size());
    if (isQuoted && end == text.size()) return false;
    setting.value = text.substr(begin, end - begin);
    at = end + isQuoted;
    if (at < text.size() && text[at] != u';') return false;
    for (unistring* const part : {&setting.key, &setting.value}) {
      if (std::any_of(part->begin(), part->end(), isOdd)) return false;
      if (part == &setting.value && isQuoted) continue;
      Unicode::StripLeadingSpaces(*part);
      Unicode::StripTrailingSpaces(*part);
    }
  }
  return true;
}

bool IsRegisteredDriver(unistring const& name) {
  SQLHENV environment = nullptr;
  if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment))) return false;
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
  char16_t known[256] = {};
  SQLSMALLINT ignored = 0;
  bool isKnown = false;
  for (SQLUSMALLINT which = SQL_FETCH_FIRST;
       !isKnown &&
       SQL_SUCCEEDED(SQLDriversW(environment, which, Units(known), 256, &ignored, nullptr, 0, nullptr));
       which = SQL_FETCH_NEXT)
    isKnown = name == known;
  SQLFreeHandle(SQL_HANDLE_ENV, environment);
  return isKnown;
}

// For a driver a text ends at a zero, and one with half a letter is empty. Without an account it takes that of the process, and without a
// password that of the data source.
bool IsWhole(unistring const& text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    bool const isPair =
        i + 1 < text.size() && Unicode::IsHighSurrogate(text[i]) && Unicode::IsLowSurrogate(text[i + 1]);
    if (text[i] == 0 || (!isPair && text[i] >= 0xD800 && text[i] < 0xE000)) return false;
    i += isPair;
  }
  return true;
}

bool IsDataSource(unistring const& name) {
  DSNList sources;
  GetDSNList(nullptr, sources, false);
  return std::any_of(sources.begin(), sources.end(), [&](DSNInfo const& each) { return each.name == name; });
}

}  // namespace

bool RestrictConnection(unistring& source, bool isConnectionString, unistring& account,
                        unistring const& password) {
  if (!IsWhole(source) || !IsWhole(account) || !IsWhole(password)) return false;
  if (!isConnectionString) return IsDataSource(source);
  std::vector<Setting> settings;
  if (!ReadSettings(source, settings)) return false;
  source.clear();
  account.clear();
  std::set<char16_t const*> keys;
  bool hasPassword = false;
  for (Setting const& setting : settings) {
    constexpr char16_t const* kKeys[] = {u"DRIVER", u"DSN", u"SERVER", u"PORT", u"DATABASE", u"UID", u"PWD"};
    auto const key = std::find_if(std::begin(kKeys), std::end(kKeys), [&](char16_t const* known) {
      return setting.key.CaseInsensitiveEqual(known);
    });
    if (key == std::end(kKeys) || !keys.insert(*key).second) return false;
    if (key == kKeys && !IsRegisteredDriver(setting.value)) return false;
    if (key == kKeys + 1 && !IsDataSource(setting.value)) return false;
    // Some drivers take the names of a server or database for further settings, and load libraries or open files that these say.
    bool const isName = key == kKeys + 2 || key == kKeys + 4;
    if (isName && setting.value.find_first_of(key == kKeys + 2 ? u";=" : u";=/") != unistring::npos)
      return false;
    if (key == kKeys + 5) account = setting.value;
    hasPassword = hasPassword || key == kKeys + 6;
    source += unistring(*key) + (setting.isQuoted ? u"={" : u"=") + setting.value +
              (setting.isQuoted ? u"};" : u";");
  }
  // Else the driver takes the one that the settings of the data source have for the host.
  if (!account.empty() && !hasPassword) source += u"PWD=;";
  return !source.empty();
}

bool IsAccountOfHost(unistring account) {
  // Some drivers take the blanks around it away.
  Unicode::StripLeadingSpaces(account);
  Unicode::StripTrailingSpaces(account);
  char buffer[4096];
  passwd entry;
  passwd* found = nullptr;
  bool const isKnown = ::getpwuid_r(::geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found;
  return account == u"/" ||  // Oracle's word for it
         (isKnown && account == unistring::FromUTF8(entry.pw_name));
}

}  // namespace QNODBC
