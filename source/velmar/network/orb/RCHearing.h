#pragma once

namespace Velmar {

// What a peer has to say besides comes along with the answer to a call, and the caller's thread takes it before it goes on. Or it is
// pushed: then the peer waits until a thread of the network has taken it, and gives the line up when that takes long.
bool IsHearingAnswer() noexcept;  // whether this thread is such a caller

}  // namespace Velmar
