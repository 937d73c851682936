#pragma once

namespace Velmar {

// What files and the page cache ask of the transaction log, which stands above them. A file that is logged
// holds its log manager.
class HBTranLogManager {
public:
  virtual bool IsLogging() const noexcept = 0;  // false once the log has been given up

protected:
  ~HBTranLogManager() = default;
};

}  // namespace Velmar
