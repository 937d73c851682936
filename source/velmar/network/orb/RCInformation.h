#pragma once

#include <cstdint>
#include <string_view>

#include "RCConnection.h"
#include "orb/RCJKD12.hh"

namespace Velmar {

// What both ends tell of themselves when they connect: bytes for the kinds of the program, its language and its protocol, and
// texts of at most 250 bytes each, with a length byte in front.
struct RCInformation {
  static constexpr RCConnection::ProtocolEnum kProtocol = 15;
  static constexpr RCConnection::ProtocolEnum kLeastProtocol = 10;
  // How hosts of the cloud begin the text of their version: "Cloud 2.18.0.3" is of the second cloud.
  static constexpr std::u16string_view kCloudEdition = u"Cloud ";
  // Puts this process's behind what the bytes have; a refused guest is told protocol 0.
  static void Write(OctetSeq& bytes, std::uint32_t begin, bool isRefused);
  static RCConnection::Peer Read(OctetSeq const& bytes,
                                 std::uint32_t begin);  // BAD_PARAM when it is cut short
};

}  // namespace Velmar
