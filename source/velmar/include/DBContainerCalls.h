#pragma once

#include <atomic>
#include <cstdint>
#include <string>
#include <vector>

#include "HBKey.h"
#include "support/Error.h"
#include "support/QuadChar.h"
#include "support/Unistring.h"

namespace Velmar {

class ByteBuffer;
class DBBinaryData;
class DBFileUser;
class RCConnection;
class UniversalPath;

// What an application does for containers whose database lies in a store of the cloud, where their files lie, too. It sets
// these before it opens such a database; without them nothing comes from there or goes there. Called by any thread.
class VELMAR_EXPORT DBContainerCalls {
public:
  enum RequyestType : int { kStreamingURL = 0, kPlace = 1, kDigest = 2 };
  static constexpr std::u16string_view sIsInCisternIndicator = u"IsInCistern";
  static constexpr std::u16string_view sIsNotInCisternIndicator = u"IsNotInCistern";
  static constexpr std::u16string_view sRequestTypeSeparator = u"?";

  // By a host, for a guest who wants to play a container instead of loading it.
  using RCGetStreamingURLCall = Error (*)(unistring const& hint, DBBinaryData& value, RCConnection* guest,
                                          RequyestType type, unistring& url);
  using RCUploadToCisternCall = Error (*)(UniversalPath const& database, UniversalPath const& target,
                                          std::string& key, std::uint64_t change,
                                          std::string const& mediaType, char encryptionType);
  // A new file, which lies at the target already. The store may give it another digest, in hexadecimal digits, and another
  // key: both are kept with the container.
  using RCUploadToCisternFromMemoryCall = Error (*)(UniversalPath const& database,
                                                    UniversalPath const& target, ByteBuffer const& data,
                                                    unistring& digest, std::string& key, std::uint64_t change,
                                                    std::string const& mediaType, char encryptionType);
  // `secureFolder` is empty for open storage, else the folder that holds nothing but this and its like.
  using RCDeleteFromCisternCall = Error (*)(DBBinaryData& value, UniversalPath const& file,
                                            UniversalPath const& secureFolder, std::uint64_t change,
                                            bool isMissing);
  using RCDownloadFromCisternCall = Error (*)(UniversalPath const& source, UniversalPath const& target,
                                              std::string& key, std::uint64_t change, char encryptionType);
  // A part of a file, and the size of the whole. 20702: there is more.
  using RCDownloadFromCisternDirectlyCall = Error (*)(unistring const& base, unistring const& folder,
                                                      unistring const& name, HBSerialKey<5> const& table,
                                                      HBSerialKey<5> const& entry, DBFileUser const* fileUser,
                                                      std::uint64_t offset, std::uint32_t length,
                                                      std::uint64_t& size, std::string& data);
  using RCVerifyContainerFileOnCisternCall = Error (*)(UniversalPath const& file, unistring const& digest,
                                                       bool& isSame);
  // By a host, for what a guest has sent there by itself.
  using RCLoadWebServiceStreamsCall = Error (*)(unistring const& text, std::vector<QuadChar> const& types,
                                                DBBinaryData& target, UniversalPath& folder);

  static void SetRCGetStreamingURLCall(RCGetStreamingURLCall call) noexcept { sRCGetStreamingURLCall = call; }
  static RCGetStreamingURLCall GetRCGetStreamingURLCall() noexcept { return sRCGetStreamingURLCall; }
  static void SetRCUploadToCisternCall(RCUploadToCisternCall call) noexcept { sRCUploadToCisternCall = call; }
  static RCUploadToCisternCall GetRCUploadToCisternCall() noexcept { return sRCUploadToCisternCall; }
  static void SetRCUploadToCisternFromMemoryCall(RCUploadToCisternFromMemoryCall call) noexcept {
    sRCUploadToCisternFromMemoryCall = call;
  }
  static RCUploadToCisternFromMemoryCall GetRCUploadToCisternFromMemoryCall() noexcept {
    return sRCUploadToCisternFromMemoryCall;
  }
  static void SetRCDeleteFromCisternCall(RCDeleteFromCisternCall call) noexcept {
    sRCDeleteFromCisternCall = call;
  }
  static RCDeleteFromCisternCall GetRCDeleteFromCisternCall() noexcept { return sRCDeleteFromCisternCall; }
  static void SetRCDownloadFromCisternCall(RCDownloadFromCisternCall call) noexcept {
    sRCDownloadFromCisternCall = call;
  }
  static RCDownloadFromCisternCall GetRCDownloadFromCisternCall() noexcept {
    return sRCDownloadFromCisternCall;
  }
  static void SetRCDownloadFromCisternDirectlyCall(RCDownloadFromCisternDirectlyCall call) noexcept {
    sRCDownloadFromCisternDirectlyCall = call;
  }
  static RCDownloadFromCisternDirectlyCall GetRCDownloadFromCisternDirectlyCall() noexcept {
    return sRCDownloadFromCisternDirectlyCall;
  }
  static void SetRCVerifyContainerFileOnCisternCall(RCVerifyContainerFileOnCisternCall call) noexcept {
    sRCVerifyContainerFileOnCisternCall = call;
  }
  static RCVerifyContainerFileOnCisternCall GetRCVerifyContainerFileOnCisternCall() noexcept {
    return sRCVerifyContainerFileOnCisternCall;
  }
  static void SetRCLoadWebServiceStreamsCall(RCLoadWebServiceStreamsCall call) noexcept {
    sRCLoadWebServiceStreamsCall = call;
  }
  static RCLoadWebServiceStreamsCall GetRCLoadWebServiceStreamsCall() noexcept {
    return sRCLoadWebServiceStreamsCall;
  }

private:
  static inline std::atomic<RCGetStreamingURLCall> sRCGetStreamingURLCall{nullptr};
  static inline std::atomic<RCUploadToCisternCall> sRCUploadToCisternCall{nullptr};
  static inline std::atomic<RCUploadToCisternFromMemoryCall> sRCUploadToCisternFromMemoryCall{nullptr};
  static inline std::atomic<RCDeleteFromCisternCall> sRCDeleteFromCisternCall{nullptr};
  static inline std::atomic<RCDownloadFromCisternCall> sRCDownloadFromCisternCall{nullptr};
  static inline std::atomic<RCDownloadFromCisternDirectlyCall> sRCDownloadFromCisternDirectlyCall{nullptr};
  static inline std::atomic<RCVerifyContainerFileOnCisternCall> sRCVerifyContainerFileOnCisternCall{nullptr};
  static inline std::atomic<RCLoadWebServiceStreamsCall> sRCLoadWebServiceStreamsCall{nullptr};
};

}  // namespace Velmar
