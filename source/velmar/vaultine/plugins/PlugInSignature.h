#pragma once

#include <string>

namespace Velmar {

// The signature of a plug-in lies beside its library, as "Tools.qnx64.p7s": a detached CMS signature of its
// bytes. It counts when the signer's certificate is meant for code and comes from an authority that the
// system trusts. For example:
//
//     openssl cms -sign -binary -in Tools.qnx64 -signer me.pem -inkey key.pem -outform DER -out
//     Tools.qnx64.p7s
struct PlugInSignature {
  enum Verdict { kGood, kMissing, kInvalid };
  static std::string GetPath(std::string const& library) { return library + ".p7s"; }
  static PlugInSignature Check(std::string const& library);

  Verdict verdict = kMissing;
  unsigned long reason = 0;  // OpenSSL's number
  std::string signer;
};

}  // namespace Velmar
