// Lives whole lives with files: people draw at random what they do, a model in memory says what the file must answer.
//   life                        some seconds, beginning with seed 1
//   SECONDS=600 SEED=5000 life  longer, with others
//   SEED=7 STEPS=3,8,9 life     one life again, with these steps alone
//   WITHOUT="asks by SQL" life  without some action, whose fault is known
//   MORE="closes all files" life  with some action more often than all others
//   LOCAL=1 life              without guests
//   GUESTS=1 SEED=1000 life   only lives that have some
//   LENGTH=180 life           shorter ones, of so many steps
// When something differs it looks for fewer steps that still do it, and prints them.
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <iostream>
#include <sstream>
#include <thread>

#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "Goods.h"
#include "Kills.h"
#include "Life.h"

using namespace Velmar;
using Steps = std::vector<unsigned>;
using Clock = std::chrono::steady_clock;

namespace {

constexpr int kStepsOfALife = 500;
// Then somebody stands still. With the thread sanitizer, 200 have passed while others had the machine, and all went on.
constexpr unsigned kSecondsOfAStep = 900;

struct Step {
  std::size_t person;
  Action const* action;
  Draw draw;
};

// Each life has habits of its own: some things are never done in it, others all the time.
int GetWeight(unsigned seed, Action const& action) {
  constexpr int kHabits[] = {0, 1, 1, 1, 6};
  if (char const* const more = std::getenv("MORE"); more && std::strstr(more, action.name)) return 40;
  int const habit = Draw(seed, ~static_cast<unsigned>(&action - kActions.data())).From(kHabits);
  return action.weight * (action.weight < 8 ? habit : std::max(habit, 1));
}
Step DrawStep(unsigned seed, unsigned number) {
  Step step{0, nullptr, Draw(seed, number)};
  std::vector<Action const*> choice;
  for (Action const& action : kActions)
    choice.insert(choice.end(), static_cast<std::size_t>(GetWeight(seed, action)), &action);
  int const people = Life::CountPeople(seed);
  step.person = static_cast<std::size_t>(step.draw.Below(static_cast<std::size_t>(people)));
  step.action = step.draw.From(choice);
  bool const isAtHost = static_cast<int>(step.person) < people - Life::CountGuests(seed);
  if (step.action->when != Action::kAnyTime && !isAtHost) step.person = 0;
  return step;
}

// One person after the other, or each in a thread of his own until somebody does what he has to do alone.
void Take(unsigned seed, Life& life, std::vector<std::vector<unsigned>>& waiting) {
  auto const work = [&](std::size_t person) {
    try {
      for (unsigned const number : waiting[person]) {
        Step step = DrawStep(seed, number);
        if (char const* const without = std::getenv("WITHOUT");
            without && std::strstr(without, step.action->name))
          continue;
        std::printf("%u: %zu %s\n", number, person + 1, step.action->name);
        ::alarm(kSecondsOfAStep);
        step.action->run(*life.people[person], step.draw);
      }
    } catch (Interrupted const&) {
    }
    waiting[person].clear();
  };
  std::vector<std::thread> threads;
  for (std::size_t i = 1; i < waiting.size(); ++i) {
    if (!waiting[i].empty() && life.hasThreads) threads.emplace_back(work, i);
    if (!life.hasThreads) work(i);
  }
  work(0);
  for (std::thread& thread : threads) thread.join();
  if (Disaster::sIsHere) life.Revive();
}

int Live(unsigned seed, Steps const& steps, std::string const& folder) {
  ::setenv("TMPDIR", folder.c_str(), 1);  // where each user has one saved session
  Life life(seed, folder + "/file");
  std::vector<std::vector<unsigned>> waiting(life.people.size());
  for (unsigned const number : steps) {
    Step const step = DrawStep(seed, number);
    bool const isAlone = step.action->when == Action::kAlone;
    if (isAlone) Take(seed, life, waiting);
    waiting[step.person].push_back(number);
    if (isAlone || !life.hasThreads) Take(seed, life, waiting);
  }
  Take(seed, life, waiting);
  try {
    life.Compare();
    life.Close();
  } catch (Interrupted const&) {
    life.Revive();
    life.Compare();
    life.Close();
  }
  return 0;
}

// In a process of its own, which may crash or stand still. Whether all was well; `again`, also when threads meet otherwise.
bool Try(unsigned seed, Steps const& steps, std::string const& log, bool again = false) {
  for (int times = again && Life::HasThreads(seed) ? 4 : 1; times > 0; --times) {
    TestFolder const folder;
    int const result = WaitForProcess(StartProcess([&] {
      static_cast<void>(!std::freopen(log.c_str(), "w", stdout));
      ::dup2(STDOUT_FILENO, STDERR_FILENO);  // sanitizers write there
      std::setvbuf(stdout, nullptr, _IOLBF, 0);
      ::alarm(kSecondsOfAStep);
      return Live(seed, steps, folder.GetPath());
    }));
    if (result != 0) return false;
  }
  return true;
}

Steps ReadSteps(char const* text, int length) {
  Steps steps;
  std::istringstream in(text ? text : "");
  for (unsigned step = 0; in >> step; in.ignore()) steps.push_back(step);
  for (int i = 0; !text && i < length; ++i) steps.push_back(static_cast<unsigned>(i));
  return steps;
}

// Leaves out what can be left out: halves first, single steps at last.
Steps Shorten(unsigned seed, Steps steps, std::string const& log, Clock::time_point end) {
  for (std::size_t size = steps.size() / 2; size > 0; size /= 2) {
    for (std::size_t at = 0; at < steps.size() && Clock::now() < end;) {
      Steps fewer = steps;
      auto const first = fewer.begin() + static_cast<std::ptrdiff_t>(at);
      fewer.erase(first, first + static_cast<std::ptrdiff_t>(std::min(size, fewer.size() - at)));
      Try(seed, fewer, log, true) ? void(at += size) : void(steps = fewer);
    }
  }
  return steps;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc > 1) return PlayPart(argv + 1);
  auto const ask = [](char const* name, int usual) {
    char const* const value = std::getenv(name);
    return value ? std::atoi(value) : usual;
  };
  TestFolder const folder;
  std::string log = folder.GetPath() + "/log";
  char const* const wanted = std::getenv("STEPS");
  Clock::time_point const end = Clock::now() + std::chrono::seconds(ask("SECONDS", 10));
  for (unsigned seed = static_cast<unsigned>(ask("SEED", 1));; ++seed) {
    if (std::getenv("GUESTS") && Life::CountGuests(seed) == 0) continue;
    Steps steps = ReadSteps(wanted, ask("LENGTH", kStepsOfALife));
    HaveGoods(seed);  // from a server that outlives the process
    if (Try(seed, steps, log)) {
      if (!wanted && Clock::now() < end) continue;
      std::cout << "lives up to seed " << seed << " hold\n";
      return 0;
    }
    std::cout << "SEED=" << seed << " fails" << std::endl;
    if (!wanted) {
      std::filesystem::copy_file(log, log + ".first");
      steps = Shorten(seed, steps, log, Clock::now() + std::chrono::seconds(ask("SHORTEN", 60)));
      if (Try(seed, steps, log, true)) log += ".first";  // it does not fail each time
    }
    std::cout << std::ifstream(log).rdbuf() << "STEPS=";
    for (unsigned const step : steps) std::cout << step << ',';
    std::cout << '\n';
    return 1;
  }
}
