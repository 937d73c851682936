#include "support/Certificate.h"

#include <openssl/bio.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>
#include <unicode/uidna.h>

#include <algorithm>
#include <mutex>

#include "support/Digest.h"

namespace Velmar {

namespace {

std::mutex sRevokedMutex;
std::vector<unistring> sDefaultFingerprints;

unistring TextOf(ASN1_STRING const* value) {
  unsigned char* bytes = nullptr;
  int const size = value ? ASN1_STRING_to_UTF8(&bytes, value) : -1;
  if (size < 0) return {};
  unistring const text =
      unistring::FromUTF8({reinterpret_cast<char const*>(bytes), static_cast<std::size_t>(size)});
  OPENSSL_free(bytes);
  return text;
}

unistring CommonNameOf(X509_NAME* name) {
  int const at = X509_NAME_get_index_by_NID(name, NID_commonName, -1);
  return at < 0 ? unistring() : TextOf(X509_NAME_ENTRY_get_data(X509_NAME_get_entry(name, at)));
}

unistring TextOf(X509_NAME* name) {
  std::unique_ptr<BIO, decltype(&BIO_free)> const memory(BIO_new(BIO_s_mem()), &BIO_free);
  char* bytes = nullptr;
  if (!memory || X509_NAME_print_ex(memory.get(), name, 0, XN_FLAG_RFC2253 & ~ASN1_STRFLGS_ESC_MSB) < 0)
    return {};
  long const size = BIO_get_mem_data(memory.get(), &bytes);
  return unistring::FromUTF8({bytes, static_cast<std::size_t>(size)});
}

// Letters beyond ASCII stand in certificates as the name service has them, and a dot at the end is left out.
std::string ToCertifiedForm(unistring const& host) {
  std::string name = host.ToUTF8();
  if (name.size() > 1 && name.back() == '.') name.pop_back();
  if (std::all_of(name.begin(), name.end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; }))
    return name;
  UErrorCode error = U_ZERO_ERROR;
  std::unique_ptr<UIDNA, decltype(&uidna_close)> const idna(
      uidna_openUTS46(UIDNA_NONTRANSITIONAL_TO_ASCII, &error), &uidna_close);
  if (U_FAILURE(error)) return {};
  std::string ascii(256, 0);
  UIDNAInfo info = UIDNA_INFO_INITIALIZER;
  int const size = uidna_nameToASCII_UTF8(idna.get(), name.data(), static_cast<int>(name.size()),
                                          ascii.data(), static_cast<int>(ascii.size()), &info, &error);
  if (U_FAILURE(error) || info.errors != 0) return {};
  ascii.resize(static_cast<std::size_t>(size));
  return ascii;
}

}  // namespace

bool Certificate::Init(x509_st* certificate) {
  *this = {};
  if (!certificate || X509_up_ref(certificate) != 1) return false;
  mCertificate.reset(certificate, &X509_free);
  return true;
}

bool Certificate::Equals(Certificate const& other) const noexcept {
  if (!mCertificate || !other.mCertificate) return mCertificate == other.mCertificate;
  return X509_cmp(mCertificate.get(), other.mCertificate.get()) == 0;
}

bool Certificate::IsExpired() const {
  return mCertificate && X509_cmp_current_time(X509_get0_notAfter(mCertificate.get())) <= 0;
}

bool Certificate::IsSelfSigned() const {
  return mCertificate && X509_self_signed(mCertificate.get(), 1) == 1;
}

bool Certificate::VerifyHostName(unistring const& host) const {
  std::string const name = ToCertifiedForm(host);
  if (!mCertificate || name.empty()) return false;
  if (std::unique_ptr<ASN1_OCTET_STRING, decltype(&ASN1_OCTET_STRING_free)> const address(
          a2i_IPADDRESS(name.c_str()), &ASN1_OCTET_STRING_free);
      address) {
    return X509_check_ip(mCertificate.get(), ASN1_STRING_get0_data(address.get()),
                         static_cast<std::size_t>(ASN1_STRING_length(address.get())), 0) == 1;
  }
  return X509_check_host(mCertificate.get(), name.data(), name.size(), 0, nullptr) == 1;
}

unistring Certificate::GetSubjectName(int id) {
  switch (id) {
    case kCommonName:
      return u"Common Name";
    case kSerialNumber:
      return u"Serial Number";
    case kIssuerCommonName:
      return u"Issuer Common Name";
    case kIssuer:
      return u"Issuer";
    default:
      return {};
  }
}

bool Certificate::GetSubjectValue(int id, unistring& text) const {
  text.clear();
  if (!mCertificate) return false;
  switch (id) {
    case kCommonName:
      text = CommonNameOf(X509_get_subject_name(mCertificate.get()));
      return true;
    case kIssuerCommonName:
      text = CommonNameOf(X509_get_issuer_name(mCertificate.get()));
      return true;
    case kIssuer:
      text = TextOf(X509_get_issuer_name(mCertificate.get()));
      return true;
    case kSerialNumber: {
      ASN1_INTEGER const* const number = X509_get0_serialNumber(mCertificate.get());
      text = CRC::ConvertDataToBase16String(number->data, static_cast<std::size_t>(number->length));
      return true;
    }
    default:
      return false;
  }
}

bool Certificate::GetSAN(int type, unistring& text) const {
  text.clear();
  if (!mCertificate || type != kHostName) return false;
  auto* const names = static_cast<GENERAL_NAMES*>(
      X509_get_ext_d2i(mCertificate.get(), NID_subject_alt_name, nullptr, nullptr));
  for (int i = 0; i < sk_GENERAL_NAME_num(names) && text.empty(); ++i) {
    GENERAL_NAME const* const name = sk_GENERAL_NAME_value(names, i);
    if (name->type == GEN_DNS) text = TextOf(name->d.dNSName);
  }
  GENERAL_NAMES_free(names);
  return !text.empty();
}

unistring Certificate::GetFingerprint() const {
  unsigned char digest[EVP_MAX_MD_SIZE];
  unsigned int size = 0;
  if (!mCertificate || X509_digest(mCertificate.get(), EVP_sha256(), digest, &size) != 1) return {};
  return CRC::ConvertDataToBase16String(digest, size);
}

bool Certificate::isQN11DefaultCertificate() const {
  unistring const fingerprint = GetFingerprint();
  if (fingerprint.empty()) return false;
  std::lock_guard const lock(sRevokedMutex);
  return std::any_of(sDefaultFingerprints.begin(), sDefaultFingerprints.end(),
                     [&](unistring const& known) { return known.CaseInsensitiveEqual(fingerprint); });
}

void Certificate::SetDefaultFingerprints(std::vector<unistring> fingerprints) {
  std::lock_guard const lock(sRevokedMutex);
  sDefaultFingerprints = std::move(fingerprints);
}

ExtendedError* ErrorCertificate::MakePtr() const { return new ErrorCertificate(*this); }

}  // namespace Velmar
