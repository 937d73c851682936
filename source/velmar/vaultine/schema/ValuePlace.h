#pragma once

#include <optional>

#include "DBField.h"
#include "DBFieldSpec.h"

namespace Velmar {

// Where a value lies below its record.
struct ValuePlace {
  HBSerialKey<5> field;
  std::int16_t repetition = 1;

  // Null for a key that no value has.
  static std::optional<ValuePlace> Read(HBAbstractKey const& key) {
    if (key.Length() > 8) return std::nullopt;
    HBKey<255> field;
    std::int16_t repetition = 1;
    DBFieldSpec::ExtractRepetition(key, field, repetition);
    if (field.Length() > 5 || !field.IsValidSerialKey() || repetition < 1 ||
        repetition > DBField::kMaxRepetitions)
      return std::nullopt;
    HBKey<15> again(field);
    DBFieldSpec::AppendRepetition(again, repetition);
    if (!(again == key)) return std::nullopt;
    return ValuePlace{HBSerialKey<5>(field), repetition};
  }
};

}  // namespace Velmar
