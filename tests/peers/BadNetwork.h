#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

// Passes bytes on between clients and a port of this machine, and does to them what networks do.
class BadNetwork {
public:
  explicit BadNetwork(int target, char const* address = "127.0.0.1", int port = 0);
  ~BadNetwork();
  int GetPort() const { return mPort; }

  std::atomic<int> delay = 0;             // of each piece, in milliseconds
  std::atomic<bool> standsStill = false;  // nothing comes through, and nobody is told
  std::atomic<int> connections = 0;       // that were made so far
  std::atomic<long> bytes = 0;            // that have come through
  std::atomic<long> last = 0;             // behind so many of them all is cut, and stays so; 0: never
  void Cut();                             // all that there are
  std::function<void()> then;    // happens once, behind `thenAt` bytes and before anything else comes through
  std::atomic<long> thenAt = 0;  // 0: never
  std::atomic<bool> listens = false;
  std::string GetHeard();  // what clients have said meanwhile

private:
  void Serve(int client);
  int const mTarget;
  int mSocket, mPort;
  std::atomic<bool> mEnds = false;
  std::mutex mMutex;
  std::set<int> mOpen;
  std::string mHeard;
  std::vector<std::thread> mServing;
  std::thread mThread;
};
