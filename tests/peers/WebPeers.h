#pragma once

#include <netinet/in.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

// Peers that live in the test's own process: they are there at once, on a port of their own, and a test sees all that
// they were asked.

struct WebRequest {
  std::string verb, target, body;              // the target as it came, encoded
  std::map<std::string, std::string> headers;  // names in lower case; the last of equal ones
  std::string head;                            // all lines as they came
};
struct WebReply {
  int status = 200;
  std::string body = {};
  std::string headers = {};  // whole lines
};

// A certificate with its key, made when the test runs.
struct TestCertificate {
  struct Wish {
    std::string name = "localhost";           // names and addresses, with a blank between them
    TestCertificate const* issuer = nullptr;  // itself without one
    int daysLeft = 30;                        // below 0 it has expired
    bool isAuthority = false;
  };
  explicit TestCertificate(Wish const& wish);
  std::string Revoke(TestCertificate const& other) const;  // the issuer's list, PEM
  std::string certificate, key;                            // PEM
};

using Conversations = std::vector<std::pair<int, std::thread>>;  // sockets, and who serves them

class WebServer {
public:
  using Handler = std::function<WebReply(WebRequest const&)>;
  explicit WebServer(Handler handler);  // plain HTTP
  WebServer(Handler handler, TestCertificate const& shown,
            TestCertificate const* clients = nullptr);  // the last signs clients'
  ~WebServer();
  int GetPort() const { return mPort; }
  std::string GetUrl(std::string const& host = "localhost") const;
  std::atomic<int> connections = 0, lastSocket = -1;

private:
  void Listen();
  void Serve(int socket);
  Handler mHandler;
  std::shared_ptr<void> mTls;
  int mSocket = -1, mPort = 0;
  std::thread mThread;
  Conversations mServing;
};

// Passes on what CONNECT asks for, and counts it.
class ProxyServer {
public:
  ProxyServer();
  ~ProxyServer();
  int GetPort() const { return mPort; }
  std::atomic<int> tunnels = 0;

private:
  int mSocket, mPort;
  std::thread mThread;
  Conversations mServing;
};

// Answers questions for TXT records; a domain that it doesn't know has none.
class NameServer {
public:
  explicit NameServer(std::map<std::string, std::vector<std::string>> records);
  ~NameServer();
  sockaddr_in GetAddress() const;
  std::atomic<int> questions = 0;

private:
  std::map<std::string, std::vector<std::string>> mRecords;
  int mSocket, mPort;
  std::thread mThread;
};
