#include "WebPeers.h"

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstring>
#include <sstream>

namespace {

sockaddr_in Local(int port) {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  return address;
}

int OpenPort(int type, int& port) {
  int const s = socket(AF_INET, type, 0);
  sockaddr_in address = Local(0);
  socklen_t size = sizeof address;
  bind(s, reinterpret_cast<sockaddr*>(&address), size);
  getsockname(s, reinterpret_cast<sockaddr*>(&address), &size);
  port = ntohs(address.sin_port);
  if (type == SOCK_STREAM) listen(s, 64);
  return s;
}

std::string Pem(auto write) {
  BIO* const memory = BIO_new(BIO_s_mem());
  write(memory);
  char* bytes;
  long const size = BIO_get_mem_data(memory, &bytes);
  std::string text(bytes, static_cast<std::size_t>(size));
  BIO_free(memory);
  return text;
}

X509* ReadCertificate(std::string const& pem) {
  BIO* const memory = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
  X509* const read = PEM_read_bio_X509(memory, nullptr, nullptr, nullptr);
  BIO_free(memory);
  return read;
}

EVP_PKEY* ReadKey(std::string const& pem) {
  BIO* const memory = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
  EVP_PKEY* const read = PEM_read_bio_PrivateKey(memory, nullptr, nullptr, nullptr);
  BIO_free(memory);
  return read;
}

// One side of a conversation, with or without TLS.
struct Line {
  int socket;
  SSL* tls = nullptr;
  std::string buffer = {};
  bool Read() {
    char bytes[65536];
    auto const count =
        tls ? SSL_read(tls, bytes, sizeof bytes) : static_cast<int>(read(socket, bytes, sizeof bytes));
    if (count <= 0) return false;
    buffer.append(bytes, static_cast<std::size_t>(count));
    return true;
  }
  bool Write(std::string const& text) {
    for (std::size_t at = 0; at < text.size();) {
      auto const left = std::min<std::size_t>(text.size() - at, 1 << 20);
      auto const count = tls ? SSL_write(tls, text.data() + at, static_cast<int>(left))
                             : static_cast<int>(send(socket, text.data() + at, left, MSG_NOSIGNAL));
      if (count <= 0) return false;
      at += static_cast<std::size_t>(count);
    }
    return true;
  }
  bool ReadRequest(WebRequest& request) {
    std::size_t end;
    while ((end = buffer.find("\r\n\r\n")) == buffer.npos)
      if (!Read()) return false;
    request = {};
    request.head = buffer.substr(0, end + 2);
    buffer.erase(0, end + 4);
    std::size_t const first = request.head.find(' '), second = request.head.find(' ', first + 1);
    request.verb = request.head.substr(0, first);
    request.target = request.head.substr(first + 1, second - first - 1);
    for (std::size_t at = request.head.find("\r\n") + 2; at < request.head.size();) {
      std::size_t const stop = request.head.find("\r\n", at), colon = request.head.find(':', at);
      std::string name = request.head.substr(at, colon - at);
      std::transform(name.begin(), name.end(), name.begin(), [](unsigned char c) { return std::tolower(c); });
      std::size_t const value = std::min(stop, request.head.find_first_not_of(' ', colon + 1));
      request.headers[name] = request.head.substr(value, stop - value);
      at = stop + 2;
    }
    std::size_t const size =
        request.headers.contains("content-length") ? std::stoull(request.headers["content-length"]) : 0;
    while (buffer.size() < size)
      if (!Read()) return false;
    request.body = buffer.substr(0, size);
    buffer.erase(0, size);
    return true;
  }
};

// Threads begin with the signals of the one that starts them; a client that hangs up must not end the test.
void AcceptAll(int listener, Conversations& serving, auto serve) {
  sigset_t pipe;
  sigemptyset(&pipe);
  sigaddset(&pipe, SIGPIPE);
  pthread_sigmask(SIG_BLOCK, &pipe, nullptr);
  for (int s; (s = accept(listener, nullptr, nullptr)) >= 0;) {
    int const yes = 1;  // else each answer waits for 40 ms
    setsockopt(s, IPPROTO_TCP, TCP_NODELAY, &yes, sizeof yes);
    serving.emplace_back(s, [=] {
      serve(s);
      shutdown(s, SHUT_RDWR);
    });
  }
}

// Clients may keep their connections for longer than that.
void Stop(int socket, std::thread& thread, Conversations& serving) {
  shutdown(socket, SHUT_RDWR);
  thread.join();
  for (auto& [client, one] : serving) {
    shutdown(client, SHUT_RDWR);
    one.join();
    close(client);
  }
  close(socket);
}

}  // namespace

TestCertificate::TestCertificate(Wish const& wish) {
  EVP_PKEY* const pair = EVP_EC_gen("P-256");
  X509* const made = X509_new();
  unsigned char serial[8];
  RAND_bytes(serial, sizeof serial);
  std::uint64_t number;
  std::memcpy(&number, serial, sizeof number);
  X509_set_version(made, X509_VERSION_3);
  ASN1_INTEGER_set_uint64(X509_get_serialNumber(made), number >> 1);
  X509_gmtime_adj(X509_getm_notBefore(made), -60L * 86400);
  X509_gmtime_adj(X509_getm_notAfter(made), wish.daysLeft * 86400L);
  X509_set_pubkey(made, pair);
  X509_NAME* const name = X509_get_subject_name(made);
  X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                             reinterpret_cast<unsigned char const*>(wish.name.c_str()), -1, -1, 0);
  X509* const issuer = wish.issuer ? ReadCertificate(wish.issuer->certificate) : nullptr;
  EVP_PKEY* const signer = wish.issuer ? ReadKey(wish.issuer->key) : nullptr;
  X509_set_issuer_name(made, issuer ? X509_get_subject_name(issuer) : name);
  X509V3_CTX context;
  X509V3_set_ctx(&context, issuer ? issuer : made, made, nullptr, nullptr, 0);
  auto const extend = [&](int id, std::string const& value) {
    X509_EXTENSION* const extension = X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str());
    X509_add_ext(made, extension, -1);
    X509_EXTENSION_free(extension);
  };
  std::istringstream names(wish.name);
  std::string alternatives;
  for (std::string one; names >> one;) {
    bool const isAddress = one.find_first_not_of("0123456789.") == one.npos;
    alternatives += (alternatives.empty() ? "" : ",") + std::string(isAddress ? "IP:" : "DNS:") + one;
  }
  extend(NID_basic_constraints, wish.isAuthority ? "critical,CA:TRUE" : "CA:FALSE");
  if (!wish.isAuthority) extend(NID_subject_alt_name, alternatives);
  X509_sign(made, signer ? signer : pair, EVP_sha256());
  certificate = Pem([&](BIO* out) { PEM_write_bio_X509(out, made); });
  key = Pem([&](BIO* out) { PEM_write_bio_PrivateKey(out, pair, nullptr, nullptr, 0, nullptr, nullptr); });
  EVP_PKEY_free(signer);
  X509_free(issuer);
  X509_free(made);
  EVP_PKEY_free(pair);
}

std::string TestCertificate::Revoke(TestCertificate const& other) const {
  X509* const issuer = ReadCertificate(certificate);
  X509* const revoked = ReadCertificate(other.certificate);
  EVP_PKEY* const signer = ReadKey(key);
  ASN1_TIME* const begin = X509_gmtime_adj(nullptr, -86400);
  ASN1_TIME* const end = X509_gmtime_adj(nullptr, 86400);
  X509_CRL* const list = X509_CRL_new();
  X509_CRL_set_version(list, X509_CRL_VERSION_2);
  X509_CRL_set_issuer_name(list, X509_get_subject_name(issuer));
  X509_CRL_set1_lastUpdate(list, begin);
  X509_CRL_set1_nextUpdate(list, end);
  X509_REVOKED* const entry = X509_REVOKED_new();
  X509_REVOKED_set_serialNumber(entry, X509_get_serialNumber(revoked));
  X509_REVOKED_set_revocationDate(entry, begin);
  X509_CRL_add0_revoked(list, entry);
  X509_CRL_sign(list, signer, EVP_sha256());
  std::string const text = Pem([&](BIO* out) { PEM_write_bio_X509_CRL(out, list); });
  X509_CRL_free(list);
  ASN1_TIME_free(end);
  ASN1_TIME_free(begin);
  EVP_PKEY_free(signer);
  X509_free(revoked);
  X509_free(issuer);
  return text;
}

WebServer::WebServer(Handler handler) : mHandler(std::move(handler)) { Listen(); }

WebServer::WebServer(Handler handler, TestCertificate const& shown, TestCertificate const* clients)
    : mHandler(std::move(handler)) {
  SSL_CTX* const context = SSL_CTX_new(TLS_server_method());
  mTls = std::shared_ptr<void>(context, [](void* c) { SSL_CTX_free(static_cast<SSL_CTX*>(c)); });
  X509* const certificate = ReadCertificate(shown.certificate);
  EVP_PKEY* const key = ReadKey(shown.key);
  SSL_CTX_use_certificate(context, certificate);
  SSL_CTX_use_PrivateKey(context, key);
  X509_free(certificate);
  EVP_PKEY_free(key);
  if (clients) {
    X509* const authority = ReadCertificate(clients->certificate);
    X509_STORE_add_cert(SSL_CTX_get_cert_store(context), authority);
    SSL_CTX_add_client_CA(context, authority);
    X509_free(authority);
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
  }
  Listen();
}

void WebServer::Listen() {
  mSocket = OpenPort(SOCK_STREAM, mPort);
  mThread = std::thread([this] { AcceptAll(mSocket, mServing, [this](int s) { Serve(s); }); });
}

WebServer::~WebServer() { Stop(mSocket, mThread, mServing); }

std::string WebServer::GetUrl(std::string const& host) const {
  return (mTls ? "https://" : "http://") + host + ":" + std::to_string(mPort);
}

void WebServer::Serve(int socket) {
  ++connections;
  lastSocket = socket;
  Line line{socket};
  if (mTls) {
    line.tls = SSL_new(static_cast<SSL_CTX*>(mTls.get()));
    SSL_set_fd(line.tls, socket);
  }
  if (!line.tls || SSL_accept(line.tls) == 1) {
    for (WebRequest request; line.ReadRequest(request);) {
      WebReply const reply = mHandler(request);
      std::string text = "HTTP/1.1 " + std::to_string(reply.status) + " x\r\n" + reply.headers;
      text += "Content-Length: " + std::to_string(reply.body.size()) + "\r\n\r\n";
      bool const hasBody = request.verb != "HEAD" && reply.status != 304;
      if (!line.Write(hasBody ? text + reply.body : text)) break;
    }
  }
  SSL_free(line.tls);
}

ProxyServer::ProxyServer() : mSocket(OpenPort(SOCK_STREAM, mPort)) {
  mThread = std::thread([this] {
    AcceptAll(mSocket, mServing, [this](int client) {
      Line line{client};
      WebRequest request;
      if (!line.ReadRequest(request) || request.verb != "CONNECT") return;
      ++tunnels;
      sockaddr_in const address = Local(std::stoi(request.target.substr(request.target.find(':') + 1)));
      int const server = socket(AF_INET, SOCK_STREAM, 0);
      bool const found = connect(server, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0;
      line.Write(found ? "HTTP/1.1 200 x\r\n\r\n" : "HTTP/1.1 502 x\r\n\r\n");
      pollfd ends[2] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
      for (char bytes[65536]; found && poll(ends, 2, -1) > 0;) {
        int const from = ends[0].revents ? 0 : 1;
        auto const count = read(ends[from].fd, bytes, sizeof bytes);
        if (count <= 0 ||
            send(ends[1 - from].fd, bytes, static_cast<std::size_t>(count), MSG_NOSIGNAL) != count)
          break;
      }
      close(server);
    });
  });
}

ProxyServer::~ProxyServer() { Stop(mSocket, mThread, mServing); }

NameServer::NameServer(std::map<std::string, std::vector<std::string>> records)
    : mRecords(std::move(records)), mSocket(OpenPort(SOCK_DGRAM, mPort)) {
  mThread = std::thread([this] {
    unsigned char packet[512];
    sockaddr_in from;
    for (socklen_t size = sizeof from;; size = sizeof from) {
      auto const count =
          recvfrom(mSocket, packet, sizeof packet, 0, reinterpret_cast<sockaddr*>(&from), &size);
      if (count <= 0) break;
      if (count < 17) continue;  // the destructor's own, or no question
      ++questions;
      std::string name;
      std::size_t at = 12;
      for (; packet[at] != 0; at += packet[at] + 1u)
        name +=
            std::string(name.empty() ? "" : ".").append(reinterpret_cast<char*>(packet + at + 1), packet[at]);
      auto const found = mRecords.find(name);
      std::string reply(reinterpret_cast<char*>(packet), at + 5);               // header and question
      reply[2] = '\x81', reply[3] = found == mRecords.end() ? '\x83' : '\x80';  // no such name
      reply[7] = static_cast<char>(found == mRecords.end() ? 0 : found->second.size());
      reply.replace(8, 4, 4, '\0');
      if (found != mRecords.end()) {
        for (std::string const& text : found->second) {
          reply += std::string("\xC0\x0C\0\x10\0\x01\0\0\0\x01\0", 11);  // the name again, TXT, one second
          reply += static_cast<char>(text.size() + 1);
          reply += static_cast<char>(text.size());
          reply += text;
        }
      }
      sendto(mSocket, reply.data(), reply.size(), 0, reinterpret_cast<sockaddr*>(&from), size);
    }
  });
}

sockaddr_in NameServer::GetAddress() const { return Local(mPort); }

NameServer::~NameServer() {
  shutdown(mSocket, SHUT_RDWR);  // wakes recvfrom
  mThread.join();
  close(mSocket);
}
