#pragma once

#include "DBKeys.h"
#include "support/Streams.h"

namespace Velmar {

// Which table it is, whatever its key in this file: so tables are matched across files and external sources.
class VELMAR_EXPORT DBTableIdentity : public RefCountedObj {
public:
  explicit DBTableIdentity(HBSerialKey<5> const& source) : mSource(source) {}
  // KLocalToFile, or the reference of an external source.
  HBSerialKey<5> const& GetSourceKey() const noexcept { return mSource; }
  virtual bool operator==(DBTableIdentity const& other) const = 0;
  virtual bool ReadFromStream(SwapIStream& stream) = 0;  // all but the source
  virtual void WriteToStream(SwapOStream& stream) const = 0;

private:
  HBSerialKey<5> const mSource;
};

// A table of an ODBC source by its names, of which the first two may be empty.
class VELMAR_EXPORT ODBCTableIdentity : public DBTableIdentity {
public:
  explicit ODBCTableIdentity(HBSerialKey<5> const& source, unistring const& catalog = {},
                             unistring const& schema = {}, unistring const& table = {})
      : DBTableIdentity(source), mCatalog(catalog), mSchema(schema), mTable(table) {}
  unistring GetCatalogName() const { return mCatalog; }
  unistring GetSchemaName() const { return mSchema; }
  unistring GetTableName() const { return mTable; }
  bool operator==(DBTableIdentity const& other) const override {
    auto const* const same = dynamic_cast<ODBCTableIdentity const*>(&other);
    return same && same->GetSourceKey() == GetSourceKey() && same->mCatalog == mCatalog &&
           same->mSchema == mSchema && same->mTable == mTable;
  }
  bool ReadFromStream(SwapIStream& stream) override {
    return stream.Get(mCatalog) && stream.Get(mSchema) && stream.Get(mTable);
  }
  void WriteToStream(SwapOStream& stream) const override { stream.Put(mCatalog).Put(mSchema).Put(mTable); }

private:
  unistring mCatalog;
  unistring mSchema;
  unistring mTable;
};

// A table of a source that can't exist.
class VELMAR_EXPORT DBDeadIdentity : public DBTableIdentity {
public:
  using DBTableIdentity::DBTableIdentity;
  bool operator==(DBTableIdentity const& other) const override {
    return dynamic_cast<DBDeadIdentity const*>(&other) && other.GetSourceKey() == GetSourceKey();
  }
  bool ReadFromStream(SwapIStream&) override { return true; }
  void WriteToStream(SwapOStream&) const override {}
};

}  // namespace Velmar
