#pragma once

#include <map>
#include <set>
#include <string>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "DBRecordCursor.h"
#include "vaultine/records/SteadyValues.h"

namespace Velmar {

// The values of summary fields: what a field has over all records of a set, over those of a group, or up to
// one of them. A set keeps what was asked for until its rows or their values change, whoever changes them.
class DBSummary {
public:
  static constexpr std::uint16_t kGrand = 0;        // all records
  static constexpr std::uint16_t kRecord = 0xFFFF;  // up to the cursor's, where the field asks for that
  // Any other level is that of a group in the order of the set, the last field by which it is sorted being 1.
  // 1: the session computes no summaries at present. 15: there are too few values.
  static DBError GetData(DBData& value, DBRecordCursor const& cursor, DBFieldSpec const& spec,
                         DBField const& field, std::uint16_t level);

  // The level at which a set is sorted by a field, whose occurrence a file user knows. 0: it isn't.
  static std::uint16_t FindLevel(DBRowSet const& set, DBFileUser const& names, DBFieldSpec const& field);

private:
  class Totals;
  class Computation;
  class Question;
  // `isOver`: others have changed records meanwhile, and it has to be tried again.
  static DBError Compute(DBData& value, DBRecordCursor const& cursor, DBFieldSpec const& spec,
                         DBField const& field, std::uint16_t level, int attempt, bool& isOver);

  // Which records are a group may follow from other tables.
  void FollowOrder(std::string const& version);

  struct Version {
    std::uint64_t data = 0;
    std::uint64_t rows = 0;
    std::uint32_t schema = 0;
    std::uint64_t others = 0;  // in the whole file
    friend bool operator==(Version const&, Version const&) noexcept = default;
  };
  Version mVersion;
  std::set<HBSerialKey<5>> mFields;    // of which what is kept was made
  SteadyValues::Fields mFieldsOfFile;  // the same in the whole file, where `others` counts
  std::shared_ptr<DBSummary> mOfFile;  // those that other records of the file can change
  std::string mOrder;                  // its version, as far as groups were asked for
  // A field with its repetition, a level, and where the group begins in the order of the set.
  using Group = std::tuple<HBKey<10>, std::uint16_t, std::int64_t>;
  std::map<Group, DBData> mGroups;
  std::map<HBKey<10>, std::unordered_map<std::uint64_t, FixPt>> mRunning;  // by record, or its own part
  // Of groups that have no place in the order yet, by their records.
  std::map<std::pair<HBKey<10>, std::uint16_t>, std::unordered_map<std::uint64_t, FixPt>> mOfMembers;
};

}  // namespace Velmar
