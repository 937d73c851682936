#pragma once

#include <memory>

#include "DBLogger.h"
#include "HBFile.h"
#include "HBKey.h"
#include "support/Thread.h"

namespace Velmar {

// Writes what the storage engine finds in a damaged file to a log, from its beginning to its end. Where the application
// takes the engine's events itself, it keeps them, and the log stays empty.
class DamagedFileLogThread : public Thread {
public:
  // Without a logger, in a log beside the file, which is made for the first finding.
  explicit DamagedFileLogThread(HBFile const& file, DBLogger* logger = nullptr);
  ~DamagedFileLogThread() override;  // once everything is written
  unistring GetName() const override { return u"Vaultine::DamagedFileLogThread"; }

protected:
  void Main() override;

private:
  static constexpr std::int32_t kEnd = 100;

  void Write(Msg const& message);
  template <class... Values>
  void Log(unsigned text, int code, Values const&... values);

  HBFile const& mFile;
  std::unique_ptr<DBLogger> mOwnLogger;
  DBLogger* mLogger;
};

// Which part of a file a key belongs to, for people; empty for none that they know.
unistring DescribeStorageKey(HBAbstractKey const& key);

}  // namespace Velmar
