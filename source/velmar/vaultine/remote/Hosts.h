#pragma once

namespace Velmar {

// Lets this process share files with others and open theirs. The engine's controller does this when it starts. Nothing listens
// or connects before a file asks for it.
void InstallHosts();
// Once a second: what guests have to know reaches them, and who is gone loses his place.
void TickHosts();

}  // namespace Velmar
