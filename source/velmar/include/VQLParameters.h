#pragma once

#include <memory>
#include <vector>

#include "DBData.h"
#include "VQLError.h"

namespace VQL {

class Value;
class VQLParserDriver;

// The values for the parameters of a statement: those with a name (:price) and those without one (?), which count from 0. One
// that was not given is NULL. They can be changed between two runs of a statement. Texts are read as in statements, 12.5: what
// people type for a number is given as one, by SetAsText(text, locale, kDataNumber). One thread at a time.
class VELMAR_EXPORT Parameters {
public:
  Parameters();
  ~Parameters();
  Parameters(Parameters const&) = delete;
  Parameters& operator=(Parameters const&) = delete;

  // Names are the same in any case of letters.
  void SetParameter(unistring const& name, DBData const& value);
  void SetDynamicParameter(unsigned number, DBData const& value);
  // From a value as a statement has it, such as 'Ada', -1.5 or DATE '2024-05-07', which is the driver's text.
  // 20401: there is none; 8310: it is no such value. Then the parameter has none.
  DBError SetParameter(unistring const& name, VQLParserDriver& driver);
  DBError SetDynamicParameter(unsigned number, VQLParserDriver& driver);

  DBData const& GetParameter(unistring const& name) const;
  DBData const& GetDynamicParameter(unsigned number) const;
  bool LookupParamNo(unistring const& name, unsigned& number) const;
  unistring const& GetName(unsigned number) const;  // empty when there is none
  unsigned DynamicSize() const noexcept;
  void Clear();  // with the names: statements that were read before are to be read again
  void ClearDynamic();

  // For callers that number them themselves.
  void ResetDynamicParamNo() noexcept { mNextNumber = 0; }
  unsigned GetNextDynamicParamNo() noexcept { return mNextNumber++; }

private:
  friend class Param;
  struct Slot;
  using Slots = std::vector<std::unique_ptr<Slot>>;
  static void Set(Slots& slots, unsigned number, DBData const& value);
  static Slot const* Find(Slots const& slots, unsigned number) noexcept;
  unsigned FindOrAdd(unistring const& name);
  Value const& GetNamedValue(unsigned number) const noexcept;
  Value const& GetDynamicValue(unsigned number) const noexcept;

  std::vector<unistring> mNames;
  Slots mNamed;
  Slots mDynamic;
  unsigned mNextNumber = 0;
};

}  // namespace VQL
