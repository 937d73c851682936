#pragma once

#include <vector>

#include "DBError.h"

namespace VQL {

using namespace Velmar;  // the engine, which statements work on

// Where in a statement an error lies, and why: the detail of the errors 8309 (what it means) and 8310 (how it
// is written).
class VELMAR_EXPORT VQLError : public ErrorString {
public:
  // The place of a word or sign in the text. Both count from 1.
  struct Place {
    int line = 1;
    int column = 1;
  };
  static constexpr int kMeaning = 8309;
  static constexpr int kSyntax = 8310;

  VQLError(int code, Place place, int message, std::vector<unistring> const& parameters = {});
  explicit VQLError(Error const& error) : VQLError(error.GetCode(), {}, kNoMessage) { Retrieve(error); }
  ExtendedError* MakePtr() const override { return new VQLError(*this); }
  bool Retrieve(Error const& error);  // false, and nothing changed, when the error has no such detail

  int GetMessageNumber() const noexcept { return mMessage; }
  int GetLineNumber() const noexcept { return mPlace.line; }
  int GetColumn() const noexcept { return mPlace.column; }
  unistring GetFormattedString() const;  // VQL0008/(2:1): The table ...

private:
  static constexpr int kNoMessage = -1;
  int mMessage;
  Place mPlace;
};

// What people read about an error: its place in the statement and why, or else the engine's text for it.
VELMAR_EXPORT unistring ErrorToString(DBError const& error);
VELMAR_EXPORT unistring ErrorToString(int code);
// The text of a message, in which the character 7F and a digit stand for a parameter. Empty for other numbers.
VELMAR_EXPORT unistring NonLocalizedStrings(int message);

}  // namespace VQL
