#pragma once

namespace Velmar {

class DBUserAccount;

// Whether an edit of an account changes its password alone, which everybody may do with his own.
bool HasOnlyNewPassword(DBUserAccount const& former, DBUserAccount const& account);

}  // namespace Velmar
