#pragma once

#include <json/value.h>

#include <string>
#include <string_view>
#include <vector>

#include "support/Thread.h"

namespace Velmar {

// Nothing is nested deeper than this: reading, writing and freeing take a piece of the stack for each level.
constexpr int kMostJsonLevels = 1000;
int CountPossibleJsonLevels() noexcept;  // fewer where little of the stack is left

// The way to an element: "a.b[2]" is three steps.
struct JsonStep {
  std::string name;  // of a member
  Json::ArrayIndex index = 0;
  bool isIndex = false;
};
using JsonPath = std::vector<JsonStep>;

// The document that a thread read or made last: formulas ask for one element after the other of the same
// text.
class JsonDocument : public Thread::Storage {
public:
  static JsonDocument& Get() { return Thread::Storage::Get<JsonDocument>(); }

  // False, with the reader's message, for what is no object or array in strict JSON.
  bool Load(std::u16string_view text, std::string& message);
  void Clear();
  void BeginChange() noexcept { mText.clear(); }
  void EndChange(std::u16string_view text);  // as which the document was written
  Json::Value& GetRoot() noexcept { return mRoot; }

private:
  Json::Value mRoot;
  std::u16string mText;  // that it was read from, or written as; empty when there is none
  int mMostLevels = 0;   // that it may have
};

// Values whose numbers have more digits than a double keep them, and are written with them.
bool ReadJson(std::string_view text, bool isStrict, Json::Value& value, std::string& message);
Json::Value MakeJsonNumber(double value, std::string const& spelling);
std::string WriteJson(Json::Value const& value, bool isIndented);
std::string WriteJsonNumber(Json::Value const& value);

}  // namespace Velmar
