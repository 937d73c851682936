/*
 * Holds what one cursor statement needs until Run. Each constructor fills its own half of the
 * fields, and the defaults of the others tell Run what to do: mAction stays kDeclare for a
 * declaration.
 */
#pragma once

#include <memory>

#include "vaultine/sql/SqlTree.h"
#include "vaultine/sql/Statement.h"

namespace VQL {

// Declares a cursor, or does something with one.
class CursorStatement final : public Statement {
public:
  CursorStatement(DBFileUser& fileUser, SQLCursors& cursors, unistring const& name,
                  std::shared_ptr<Query> declared)
      : Statement(fileUser, Query::kCursorQuery),
        mCursors(cursors),
        mName(name),
        mDeclared(std::move(declared)) {}
  CursorStatement(DBFileUser& fileUser, SQLCursors& cursors, int id, StatementNode const& node);

protected:
  DBError Run() override;

private:
  // Only referred to, so the list has to outlive the statement.
  SQLCursors& mCursors;
  unistring const mName;
  std::shared_ptr<Query> const mDeclared;
  int const mId = 0;
  StatementNode::Kind const mAction = StatementNode::kDeclare;
  SQLCursorEntry::SQLFetchType const mFetch = SQLCursorEntry::kFetchNone;
  std::uint32_t const mCount = 0;
};

}  // namespace VQL
