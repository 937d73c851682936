#include "support/Path.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"

namespace Velmar {

namespace {

// By the constants PosixPath to URLPath.
struct Form {
  Error (UniversalPath::*get)(unistring&) const;
  Error (UniversalPath::*set)(std::u16string_view);
};
constexpr Form kForms[] = {
    {&UniversalPath::GetPosixPath, &UniversalPath::SetWithPosixPath},
    {&UniversalPath::GetWinUNCPath, &UniversalPath::SetWithWinUNCPath},
    {&UniversalPath::GetWinDrivePath, &UniversalPath::SetWithWinDrivePath},
    {&UniversalPath::GetURLPath, &UniversalPath::SetWithURLPath},
};
Form const* FindForm(DBArguments const& a) {
  std::int64_t const type = a.GetInteger(1);
  return type >= 1 && type <= static_cast<std::int64_t>(std::size(kForms)) ? &kForms[type - 1] : nullptr;
}

DBError ConvertFromQNPath(DBArguments const& a) {
  Form const* const form = FindForm(a);
  UniversalPath path;
  if (!form || !path.SetUserEntryFormat(a.GetText(0))) return kErrorBadPath;
  unistring text;
  DBError const error = (path.*form->get)(text);
  return error == 0 ? a.SetText(text) : error;
}

DBError ConvertToQNPath(DBArguments const& a) {
  Form const* const form = FindForm(a);
  UniversalPath path;
  if (!form) return kErrorBadPath;
  DBError const error = (path.*form->set)(a.GetText(0));
  return error == 0 ? a.SetText(path.GetUserEntryFormat()) : error;
}

constexpr DBFunctionInfo kPathFunctions[] = {
    {4102, "ConvertFromQNPath", kTwoArgs, Guarded<ConvertFromQNPath>},
    {4103, "ConvertToQNPath", kTwoArgs, Guarded<ConvertToQNPath>},
};

}  // namespace

std::span<DBFunctionInfo const> const gPathFunctions = kPathFunctions;

}  // namespace Velmar
