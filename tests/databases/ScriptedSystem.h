#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

// A database system that a test makes up: ScriptedDriver.cpp notes here what the driver manager asks of it, and answers as the
// test has told it. Tests link this library and the driver does, so that both have the same systems; the driver itself must
// not be linked with them, since its functions have the names of the driver manager's. A system is found by the name of its
// data source, or by SCRIPT=NAME in a connection string.
class ScriptedSystem {
public:
  struct Column {
    std::u16string name;
    short type = 12;  // SQL_VARCHAR
    unsigned long size = 40;
    short digits = 0;
    bool isNullable = true;
  };
  using Value = std::optional<std::u16string>;
  struct Answer {
    std::vector<Column> columns;  // none: only a count of rows
    std::vector<std::vector<Value>> rows;
    long rowCount = 1;
    std::string state = {};  // an error: its SQLSTATE, number and text
    int number = 0;
    std::u16string message = {};
    Value output = {};                   // of the last parameter
    std::function<void()> happens = {};  // before it comes
  };

  ScriptedSystem(std::u16string name, std::u16string system, std::u16string version);
  ~ScriptedSystem();

  // To the statement that begins like this; the longest beginning decides. Catalog functions are asked as
  // "Columns(catalog,schema,table)". Without an answer a statement changes one row, and a catalog function finds nothing.
  void SetAnswer(std::u16string const& statement, Answer answer);
  // All that it was asked, in order: statements with their parameters behind " <- ", "commit", "rollback", "manual".
  std::vector<std::string> TakeCalls();
  std::map<unsigned short, std::u16string> texts;  // what SQLGetInfo answers
  std::map<unsigned short, unsigned> numbers;

  // Whoever leaves any system waits then, and so many do. So does who wants the second row of a result with a row count of -1, or what
  // comes behind the result of a statement with an output parameter.
  static std::atomic<bool> sStandsStill;
  static std::atomic<int> sLeaving;

  static ScriptedSystem* Find(std::u16string const& name);
  Answer Ask(std::u16string const& statement);
  void Note(std::u16string const& call);
  void Note(std::string const& call);

private:
  std::mutex mMutex;
  std::u16string const mName;
  std::map<std::u16string, Answer> mAnswers;
  std::vector<std::string> mCalls;
};
