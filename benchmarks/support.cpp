// The support library beside its peers: all rows, or those of the families named.
#include <cstring>

void BenchmarkNumbers();
void BenchmarkStrings();
void BenchmarkThreads();

int main(int count, char** names) {
  struct {
    char const* name;
    void (*run)();
  } const families[] = {
      {"numbers", BenchmarkNumbers}, {"strings", BenchmarkStrings}, {"threads", BenchmarkThreads}};
  for (auto const& family : families) {
    bool isWanted = count == 1;
    for (int i = 1; i < count; ++i) isWanted |= std::strcmp(names[i], family.name) == 0;
    if (isWanted) family.run();
  }
}
