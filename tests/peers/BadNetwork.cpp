#include "BadNetwork.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>

namespace {

sockaddr_in Local(int port, char const* name = "127.0.0.1") {
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_port = htons(static_cast<std::uint16_t>(port));
  inet_pton(AF_INET, name, &address.sin_addr);
  return address;
}

void Hurry(int socket) {
  int const on = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

int BindTo(sockaddr_in& address) {
  int const bound = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
  int const on = 1;
  setsockopt(bound, SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  socklen_t size = sizeof address;
  bind(bound, reinterpret_cast<sockaddr*>(&address), size);
  getsockname(bound, reinterpret_cast<sockaddr*>(&address), &size);
  return bound;
}

}  // namespace

BadNetwork::BadNetwork(int target, char const* address, int port) : mTarget(target) {
  sockaddr_in own = Local(port, address);
  // Until the process ends nobody else gets the port: another way may begin there when this one is gone.
  if (port == 0) BindTo(own);
  mSocket = BindTo(own);
  mPort = ntohs(own.sin_port);
  listen(mSocket, 64);
  mThread = std::thread([this] {
    for (int client = accept(mSocket, nullptr, nullptr); client >= 0;
         client = accept(mSocket, nullptr, nullptr)) {
      ++connections;
      mServing.emplace_back([this, client] { Serve(client); });
    }
  });
}

BadNetwork::~BadNetwork() {
  mEnds = true;
  shutdown(mSocket, SHUT_RDWR);
  mThread.join();
  Cut();
  for (std::thread& one : mServing) one.join();
  close(mSocket);
}

void BadNetwork::Cut() {
  std::lock_guard const lock(mMutex);
  for (int const one : mOpen) shutdown(one, SHUT_RDWR);
}

std::string BadNetwork::GetHeard() {
  std::lock_guard const lock(mMutex);
  return mHeard;
}

void BadNetwork::Serve(int client) {
  int const server = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in const address = Local(mTarget);
  bool isThere = (last == 0 || bytes < last) &&
                 connect(server, reinterpret_cast<sockaddr const*>(&address), sizeof address) == 0;
  Hurry(client);
  Hurry(server);
  {
    std::lock_guard const lock(mMutex);
    mOpen.insert({client, server});
  }
  pollfd ends[2] = {{client, POLLIN, 0}, {server, POLLIN, 0}};
  for (char piece[65536]; isThere && !mEnds && poll(ends, 2, 50) >= 0;) {
    if (standsStill || (!ends[0].revents && !ends[1].revents)) {
      if (standsStill) std::this_thread::sleep_for(std::chrono::milliseconds(5));
      continue;
    }
    int const from = ends[0].revents ? 0 : 1;
    auto const count = read(ends[from].fd, piece, sizeof piece);
    if (delay > 0) std::this_thread::sleep_for(std::chrono::milliseconds(delay));
    if (count > 0) bytes += count;
    if (count > 0 && from == 0 && listens) {
      std::lock_guard const lock(mMutex);
      mHeard.append(piece, static_cast<std::size_t>(count));
    }
    if (long const at = thenAt; at != 0 && bytes >= at && thenAt.exchange(0) != 0) then();
    if (last != 0 && bytes >= last) {
      Cut();
      break;
    }
    if (count <= 0 || send(ends[1 - from].fd, piece, static_cast<std::size_t>(count), MSG_NOSIGNAL) != count)
      break;
  }
  std::lock_guard const lock(mMutex);
  for (int const one : {client, server}) {
    mOpen.erase(one);
    close(one);
  }
}
