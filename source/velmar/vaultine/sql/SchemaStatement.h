#pragma once

#include <optional>
#include <vector>

#include "DBField.h"
#include "vaultine/sql/SqlTree.h"
#include "vaultine/sql/Statement.h"

namespace VQL {

// A column as a statement describes it.
struct FieldDescription {
  unistring name;
  HBSerialKey<5> key = KUnknown;  // of one that is there
  DBDataType type = kDataNone;
  int size = -1;
  int scale = -1;
  std::uint32_t repetitions = 1;
  std::uint32_t options = 0;
  std::uint32_t validation = 0;
  std::optional<DBField::EntryVariable> variable;  // that new records get, or else this text
  unistring constant;
  std::optional<unistring> folder;    // outside of the file, for containers
  std::optional<unistring> openPath;  // a formula: they are not encrypted there
};

// A change of tables, columns or indexes. It is made at once, whole or not at all, and whatever becomes of the
// transaction in which it runs.
class SchemaStatement final : public Statement {
public:
  SchemaStatement(DBFileUser& fileUser, Query::QueryType type, StatementNode::Kind change,
                  unistring const& name, HBSerialKey<5> const& table)
      : Statement(fileUser, type), mChange(change), mName(name), mTable(table) {}
  void AddField(FieldDescription field) { mFields.push_back(std::move(field)); }

protected:
  DBError Run() override;

private:
  DBError CreateTable();
  DBError AlterTable();
  DBError CreateIndex();
  DBError DropIndex();
  DBError Truncate();
  // Runs a change of one field, or of all, in an edit of the schema.
  DBError Edit(std::function<DBError(DBFieldCatalog&)> const& change);

  StatementNode::Kind const mChange;
  unistring const mName;
  HBSerialKey<5> const mTable;  // an occurrence; KUnknown when there is none of that name
  std::vector<FieldDescription> mFields;
};

// With its relationships. The table goes with its last occurrence.
DBError DropTable(DBFileUser& fileUser, HBSerialKey<5> const& table);

}  // namespace VQL
