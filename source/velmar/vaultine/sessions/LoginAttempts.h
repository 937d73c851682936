#pragma once

namespace Velmar {

constexpr int kMostAttempts = 5;  // that somebody has at a login, before it fails

}  // namespace Velmar
