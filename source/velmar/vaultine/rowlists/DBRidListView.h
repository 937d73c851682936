#pragma once

#include <functional>
#include <utility>

#include "DBRidList.h"

namespace Velmar {

// A list of everybody's as it is given to somebody who may do with it as he likes. It has the rows of that list, as they are when he asks.
// Before he changes it, it asks where: for a list of his own that has them, or for one without a node, and then nothing happens.
class DBRidListView final : public DBAbstractRidList {
public:
  using Source = std::function<DBAbstractRidList&()>;
  DBRidListView(Source shown, Source toChange)
      : DBAbstractRidList(false), mShown(std::move(shown)), mToChange(std::move(toChange)) {
    mIsView = true;
  }

private:
  friend class DBAbstractRidList;
  HBPosition& GetRidListPosition() override { return mShown().GetRidListPosition(); }

  Source const mShown;
  Source const mToChange;
};

}  // namespace Velmar
