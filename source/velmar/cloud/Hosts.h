#pragma once

namespace Velmar {

// Whom this build asks. Names that end with ".test" belong to nobody: whoever runs a cloud, or signs people in at another
// organisation, puts his own here.
inline constexpr char kCloudDomain[] = "cloud.test";
inline constexpr char kSignOnOutside[] = "signon.organisation.test";
inline constexpr char kSignOnInside[] = "signon-inside.organisation.test";
inline constexpr char kSignOnTrial[] = "signon-trial.organisation.test";

}  // namespace Velmar
