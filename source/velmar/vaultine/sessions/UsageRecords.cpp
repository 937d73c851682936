#include "vaultine/sessions/UsageRecords.h"

#include <algorithm>

#include "DBFileUser.h"
#include "HBStreams.h"
#include "support/ApplicationInfo.h"
#include "support/Digits.h"

namespace Velmar {

// Below [02], numbers big-endian:
//   08  versions of the application, which are 19400 for 19.4: the last one, the lowest and the highest, 2 bytes each · eight numbers
//       that stay as they are, 4 bytes each · recent versions · recent platforms
//   09  builds of the engine: the last, the lowest and the highest, 8 bytes each · a number that stays, 8 bytes · recent builds
// What is recent are the last 16 different texts: 1 byte for the place that was filled last, or -1, and for each place how often its
// text has been seen, 4 bytes, and the text.

namespace {

constexpr HBKey<2> KFileStats(0x08);

template <class T>
struct Extremes {
  T last = 0;
  T lowest = 0;
  T highest = 0;

  void Read(SwapIStream& in) { last = in.Get<T>(), lowest = in.Get<T>(), highest = in.Get<T>(); }
  void Write(SwapOStream& out) const { out.Put(last).Put(lowest).Put(highest); }
  void Add(T value) {
    lowest = last == 0 ? value : std::min(lowest, value);
    highest = last == 0 ? value : std::max(highest, value);
    last = value;
  }
};

class RecentTexts {
public:
  void Read(SwapIStream& in) {
    mLast = static_cast<std::int8_t>(in.GetByte());
    for (Place& place : mPlaces) {
      in.Get(place.count);
      in.Get(place.text);
    }
    if (in.HasFailed()) *this = {};
  }
  void Write(SwapOStream& out) const {
    out.Put(mLast);
    for (Place const& place : mPlaces) out.Put(place.count).Put(place.text);
  }
  void Add(unistring const& text) {
    for (Place& place : mPlaces) {
      if (place.count != 0 && place.text == text) {
        ++place.count;
        return;
      }
    }
    bool const isInside = mLast >= -1 && mLast + 1 < kPlaces;  // a damaged file may say anything
    mLast = static_cast<std::int8_t>(isInside ? mLast + 1 : 0);
    mPlaces[mLast] = {1, text};
  }

private:
  static constexpr int kPlaces = 16;
  struct Place {
    std::uint32_t count = 0;
    unistring text;
  };
  std::int8_t mLast = -1;
  Place mPlaces[kPlaces];
};

struct ApplicationRecord {
  static constexpr HBKey<2> const& kKey = KFileStats;
  Extremes<std::uint16_t> versions;
  std::uint32_t kept[8] = {};
  RecentTexts recentVersions;
  RecentTexts recentPlatforms;

  void Read(SwapIStream& in) {
    versions.Read(in);
    for (std::uint32_t& number : kept) in.Get(number);
    if (!in.HasFailed()) recentVersions.Read(in);
    if (!in.HasFailed()) recentPlatforms.Read(in);
  }
  void Write(SwapOStream& out) const {
    versions.Write(out);
    for (std::uint32_t const number : kept) out.Put(number);
    recentVersions.Write(out);
    recentPlatforms.Write(out);
  }
};

struct EngineRecord {
  static constexpr HBKey<2> const& kKey = KSummary;
  Extremes<std::uint64_t> builds;
  std::uint64_t kept = 0;
  RecentTexts recentBuilds;

  void Read(SwapIStream& in) {
    builds.Read(in);
    in.Get(kept);
    if (!in.HasFailed()) recentBuilds.Read(in);
  }
  void Write(SwapOStream& out) const {
    builds.Write(out);
    out.Put(kept);
    recentBuilds.Write(out);
  }
};

template <class Record, class Change>
void Update(DBFileUser const& fileUser, Change const& change) {
  HBPosition const root(fileUser.GetMainFile(), KNull);
  HBKey<5> path;
  path.Concat(KStatus, Record::kKey);
  Record record;
  {
    HBCharIStream in(root, path);
    if (in.good()) record.Read(in);
  }
  change(record);
  HBCharOStream out(root, path);
  record.Write(out);
}

unistring GetText(DBFileUser const& fileUser, std::uint16_t selector) {
  DBTempDataPtr value;
  static_cast<void>(const_cast<DBFileUser&>(fileUser).GetValue(selector, nullptr, 1, *value));
  return value->GetAsText().AsUnistring();
}

// 19400 for "19.4", and for "19.4.1", too.
std::uint16_t GetNumber(unistring const& version) {
  constexpr int kDecimals = 3;
  std::uint32_t number = 0;
  int decimals = -1;
  for (char16_t const c : version) {
    if (c == u'.' && decimals < 0) {
      decimals = 0;
    } else if (c < u'0' || c > u'9' || decimals == kDecimals) {
      break;
    } else {
      number = number * 10 + (c - u'0');
      decimals += decimals >= 0;
    }
  }
  for (decimals = std::max(decimals, 0); decimals < kDecimals; ++decimals) number *= 10;
  return static_cast<std::uint16_t>(number);
}

}  // namespace

void NoteUsage(DBFileUser const& fileUser) {
  constexpr std::uint16_t kApplicationVersion = 1001;
  constexpr std::uint16_t kSystemPlatform = 1016;
  constexpr std::uint16_t kSystemVersion = 1028;
  unistring const version = GetText(fileUser, kApplicationVersion);
  unistring const platform = GetText(fileUser, kSystemPlatform) + u" " + GetText(fileUser, kSystemVersion);
  std::uint64_t const build = static_cast<std::uint64_t>(ApplicationInfo::GetVelmarBuildNumber());
  Update<ApplicationRecord>(fileUser, [&](ApplicationRecord& record) {
    record.recentPlatforms.Add(platform);
    record.recentVersions.Add(version);
    record.versions.Add(GetNumber(version));
  });
  Update<EngineRecord>(fileUser, [&](EngineRecord& record) {
    record.builds.Add(build);
    record.recentBuilds.Add(ToDigits(build));
  });
}

}  // namespace Velmar
