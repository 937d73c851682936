#pragma once

#include <memory>
#include <string>

#include "../support/TestFolder.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

// An engine, with the smallest cache there is, and a new database file in a folder of its own.
class TreeFile {
public:
  explicit TreeFile(bool multithreadedAccess = true) {
    HBEngine::Startup(multithreadedAccess, 0, nullptr, false, false);
    mFile = std::make_unique<HBFile>(GetPath());
    if (mFile->CreateOpen() != 0) std::abort();
  }
  ~TreeFile() {
    mFile.reset();
    HBEngine::Shutdown();
  }

  HBFile& operator*() const noexcept { return *mFile; }
  HBFile* operator->() const noexcept { return mFile.get(); }
  HBFile* Get() const noexcept { return mFile.get(); }
  UniversalPath GetPath(std::string const& name = "tree.jkd12") const { return mFolder.Get(name); }
  std::string const& GetFolder() const noexcept { return mFolder.GetPath(); }

private:
  TestFolder mFolder;
  std::unique_ptr<HBFile> mFile;
};

// "05.01" as a key of two sub-keys.
inline HBKey<255> Key(char const* text) {
  HBKey<255> key(KNull);
  if (*text && !key.TextToKey(unistring::FromASCII(text), 256)) std::abort();
  return key;
}

// What lies below a position's anchor, such as "01=6869 05(00=000009C4 01=<1000>)"; long values by their
// length.
inline std::string Show(HBPosition const& at) {
  std::string text;
  HBPosition walk(at);
  walk.GetBegin();
  HBKey<255> key;
  unsigned char value[4096];
  std::uint32_t size = 0;
  while (HBPosition::NodeState const state = walk.GetNext(key, value, size, sizeof value)) {
    if (!text.empty()) text += ' ';
    text += key.KeyToText().ToUTF8();
    if (state == HBPosition::kBranchNode) {
      HBPosition below;
      below.SetAnchor(walk);
      text += "(" + Show(below) + ")";
    } else if (size > 20) {
      text += "=<" + std::to_string(size) + ">";
    } else {
      text += '=';
      char digits[3];
      for (std::uint32_t i = 0; i < size; ++i) {
        std::snprintf(digits, sizeof digits, "%02X", value[i]);
        text += digits;
      }
    }
  }
  return text;
}

}  // namespace Velmar
