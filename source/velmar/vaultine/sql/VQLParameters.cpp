/*
 * Keeps the parameters of a statement in two tables: named ones, whose number is the place of
 * their name in mNames, and dynamic ones, which come with their number. A value is stored twice in
 * one Slot, as DBData and as Value. Setters go through Set and getters through Find, so a number
 * without a Slot gives a shared empty value and no error.
 */
#include "VQLParameters.h"

#include <algorithm>

#include "VQLParserDriver.h"
#include "vaultine/sql/Value.h"

namespace VQL {

struct Parameters::Slot {
  DBData data;
  Value value;
};

namespace {

Value const kNoValue;
DBData const& GetNoData() {
  // Never deleted, so that a reference handed out stays valid until the process ends.
  static DBData const* const empty = new DBData;
  return *empty;
}

}  // namespace

Parameters::Parameters() = default;
Parameters::~Parameters() = default;

void Parameters::Set(Slots& slots, unsigned number, DBData const& value) {
  // Gaps stay null: number 3 in an empty table makes four places, of which 0 to 2 have no Slot and
  // read as not set.
  if (slots.size() <= number) slots.resize(number + 1);
  // A Slot that exists is filled anew, and growing the table moves only the pointers, so
  // references into it stay good until the table is cleared.
  if (!slots[number]) slots[number] = std::make_unique<Slot>();
  slots[number]->data = value;
  slots[number]->value.Set(value, value.GetNativeType());
}

Parameters::Slot const* Parameters::Find(Slots const& slots, unsigned number) noexcept {
  return number < slots.size() ? slots[number].get() : nullptr;
}

bool Parameters::LookupParamNo(unistring const& name, unsigned& number) const {
  auto const found = std::find_if(mNames.begin(), mNames.end(),
                                  [&](unistring const& known) { return known.CaseInsensitiveEqual(name); });
  number = static_cast<unsigned>(found - mNames.begin());
  return found != mNames.end();
}

unsigned Parameters::FindOrAdd(unistring const& name) {
  unsigned number = 0;
  // LookupParamNo leaves the count of names when it finds none, which is just the place where
  // push_back puts the new one.
  if (!LookupParamNo(name, number)) mNames.push_back(name);
  return number;
}

void Parameters::SetParameter(unistring const& name, DBData const& value) {
  Set(mNamed, FindOrAdd(name), value);
}
void Parameters::SetDynamicParameter(unsigned number, DBData const& value) { Set(mDynamic, number, value); }

DBError Parameters::SetParameter(unistring const& name, VQLParserDriver& driver) {
  DBData value;
  DBError const error = driver.GetParamValue(value);
  // Stored even when the driver reports an error, so the caller has to look at what is returned.
  SetParameter(name, value);
  return error;
}
DBError Parameters::SetDynamicParameter(unsigned number, VQLParserDriver& driver) {
  DBData value;
  DBError const error = driver.GetParamValue(value);
  SetDynamicParameter(number, value);
  return error;
}

DBData const& Parameters::GetParameter(unistring const& name) const {
  unsigned number = 0;
  Slot const* const slot = LookupParamNo(name, number) ? Find(mNamed, number) : nullptr;
  return slot ? slot->data : GetNoData();
}
DBData const& Parameters::GetDynamicParameter(unsigned number) const {
  Slot const* const slot = Find(mDynamic, number);
  return slot ? slot->data : GetNoData();
}
Value const& Parameters::GetNamedValue(unsigned number) const noexcept {
  Slot const* const slot = Find(mNamed, number);
  return slot ? slot->value : kNoValue;
}
Value const& Parameters::GetDynamicValue(unsigned number) const noexcept {
  Slot const* const slot = Find(mDynamic, number);
  return slot ? slot->value : kNoValue;
}

unistring const& Parameters::GetName(unsigned number) const {
  static unistring const none;
  return number < mNames.size() ? mNames[number] : none;
}
unsigned Parameters::DynamicSize() const noexcept { return static_cast<unsigned>(mDynamic.size()); }

void Parameters::Clear() {
  mNames.clear();
  mNamed.clear();
  ClearDynamic();
}
void Parameters::ClearDynamic() {
  mDynamic.clear();
  mNextNumber = 0;
}

}  // namespace VQL
