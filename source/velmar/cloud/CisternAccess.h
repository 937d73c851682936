#pragma once

#include "Cistern.h"
#include "cloud/ObjectStore.h"

namespace Velmar {

struct Cistern::Access {
  ObjectStore::Access store;
  std::string root;  // what all keys of the drive begin with
};

struct Cistern::Found {
  std::string key;
  std::uint64_t size = 0;
  std::int64_t changed = 0;  // seconds since 1970
  std::string version = {};
};

// A connection to the store for the time of one call, so that threads don't wait for each other.
class Cistern::Loan {
public:
  explicit Loan(Cistern& cistern);
  ~Loan();
  ObjectStore* operator->() const noexcept { return mStore.get(); }
  ObjectStore& operator*() const noexcept { return *mStore; }

private:
  static bool Renew(Cistern& cistern, ObjectStore::Access& expired);

  Cistern& mCistern;
  std::unique_ptr<ObjectStore> mStore;
};

// The store's form of a secret; none for an empty one.
Error GetCustomerKey(std::string const& secret, bool usesHTTPS, ObjectStore::Key& key);

}  // namespace Velmar
