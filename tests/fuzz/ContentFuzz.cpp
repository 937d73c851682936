// Opens databases whose pages are sound, and whose nodes say anything. Build with clang:
//   cmake -B build/fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined,fuzzer-no-link
//   ninja -C build/fuzz ContentFuzz && build/fuzz/tests/ContentFuzz -detect_leaks=0 -entropic=0 CORPUS
#include <filesystem>

#include "../sql/SqlFile.h"
#include "Check.h"

namespace VQL {

class SpoiltFile : public SqlFile {
public:
  SpoiltFile() {
    SetUp();
    Ask("CREATE TABLE people (id INT, name VARCHAR(50), born DATE)");
    Ask("INSERT INTO people VALUES (1, 'Ann', NULL), (2, 'Bob', DATE '1983-05-07')");
    Ask("SELECT * FROM people WHERE name = 'Ann'");  // makes an index
    EXPECT_EQ(session.CloseFileUser(file), 0);
    std::filesystem::copy_file(mPath, mPath + ".sound");
  }
  // Four bytes for each change: the node, in two; a byte of its value; and what that becomes.
  void Take(unsigned char const* data, std::size_t size) {
    std::filesystem::copy_file(mPath + ".sound", mPath, std::filesystem::copy_options::overwrite_existing);
    HBFile spoilt(engine.GetPath());
    Check(spoilt.Open(File::kPermissionReadWrite) == 0);
    for (; size >= 4; data += 4, size -= 4)
      Change(HBPosition(&spoilt, KNull), data[0] + data[1] % 2 * 256, data[2], data[3]);
    Check(spoilt.Close() == 0);
    if (session.OpenFileUser(file, engine.GetPath()) != 0) return;
    for (char const* const sql : {"SELECT * FROM people", "INSERT INTO people VALUES (3, 'Cleo', NULL)",
                                  "UPDATE people SET name = 'Dan' WHERE name = 'Bob'", "DROP TABLE people"})
      Ask(sql);
    static_cast<void>(session.CloseFileUser(file));
  }

private:
  void TestBody() override {}
  static int Change(HBPosition list, int nodesBefore, std::size_t at, unsigned char byte) {
    HBKey<255> key;
    unsigned char value[1000];
    std::uint32_t length = 0;
    while (nodesBefore >= 0 && list.GetNext(key, value, length, sizeof value) != HBPosition::kNoNode) {
      HBPosition below;
      if (list.Get(key) == HBPosition::kBranchNode && below.GetAnchor(list, key)) {
        nodesBefore = Change(below, nodesBefore, at, byte);
      } else if (nodesBefore-- == 0 && length > 0) {
        value[at % length] = byte;
        list.Put(key, value, length);
      }
    }
    return nodesBefore;
  }
  std::string const mPath = engine.GetPath().StdioPath();
};

}  // namespace VQL

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  static VQL::SpoiltFile& file = *new VQL::SpoiltFile;
  file.Take(data, size);
  return 0;
}
