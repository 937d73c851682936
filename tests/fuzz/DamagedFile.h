/*
 * Turns a short input into a whole database file on disk, then opens, walks, verifies, changes and
 * verifies it again. Write lays out the blocks before HBFile opens the path, so each run starts
 * from its own input alone. ReadAll and Change work from the same root position, and mSteps bounds
 * the walk. Errors from a damaged file are ordinary results, while abort is for a file that can't
 * be prepared or a key that isn't valid.
 */
#pragma once

#include <algorithm>
#include <cstring>
#include <string>

#include "HBFile.h"
#include "HBPosition.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// Makes a database file of any bytes and does with it all that an application would. The bytes are a
// database's without its zeros:
//   0  1: the file says that it was closed cleanly, 2: it is opened for reading alone, 4: its end is cut off
//   1  pages, each its header of 20 bytes and as many bytes of nodes as that tells
class DamagedFile {
public:
  explicit DamagedFile(UniversalPath const& path) : mPath(path) {}
  ~DamagedFile() { static_cast<void>(mPath.Delete()); }

  // The first error that it met; 0 for none.
  Error Use(unsigned char const* data, std::size_t size) {
    if (size < 1) return 0;
    int const kind = data[0];
    Write(data, size);
    HBFile file(mPath);
    Error error = file.Open(kind & 2 ? File::kPermissionRead : File::kPermissionReadWrite);
    if (error != 0) return error;
    HBPosition root;
    root.SetAnchorToRoot(&file);
    mSteps = 0;
    ReadAll(root);
    HVerifyStats stats;
    error = file.Verify(&stats);
    if (!(kind & 2)) Change(root);
    error.Set(file.Verify(nullptr));
    error.Set(file.Close());
    return error;
  }

private:
  static constexpr std::uint32_t kBlock = HPage::kBlockSize;

  void Write(unsigned char const* data, std::size_t size) {
    std::string bytes(kBlock, '\0');
    static constexpr unsigned char kHeader[] = {0, 1, 0,    0,   0,   2,   0,   1,   0, 5, 0,    2,
                                                0, 2, 0xC0, 'H', 'B', 'A', 'M', '7', 0, 0, 0x10, 0};
    std::memcpy(bytes.data(), kHeader, sizeof kHeader);
    if (data[0] & 1) bytes[2048] = static_cast<char>(0xAC);
    for (std::size_t at = 1; at + HPage::kHeaderSize <= size;) {
      // The field at 14 tells the free bytes of the page, so the rest is in use. With blocks of
      // 4096 and 4000 free, 76 bytes are used and the input gives 96, which the resize pads with
      // zeros to a full block. A field that is too large counts as an empty page, so each turn
      // still takes the header.
      std::size_t const used = kBlock - HPage::kHeaderSize -
                               std::min<std::size_t>(GetBig16(data + at + 14), kBlock - HPage::kHeaderSize);
      std::size_t const length = std::min(HPage::kHeaderSize + used, size - at);
      bytes.append(reinterpret_cast<char const*>(data + at), length);
      bytes.resize((bytes.size() + kBlock - 1) / kBlock * kBlock);
      at += length;
    }
    if (data[0] & 4) bytes.resize(bytes.size() - 1000);
    File file(mPath);
    std::uint32_t written = 0;
    if (!mPath.Exists() && file.Create() != 0) std::abort();
    // What an earlier input left is cut to nothing first, or a shorter file would keep its old
    // end.
    if (file.Open(File::kPermissionReadWrite) != 0 || file.SetEOF(0) != 0 ||
        file.Write(bytes.data(), static_cast<std::uint32_t>(bytes.size()), 0, written) != 0) {
      std::abort();
    }
    static_cast<void>(file.Close());
  }

  void ReadAll(HBPosition& at) {
    HBKey<255> key;
    unsigned char value[1000];
    std::uint32_t length = 0;
    at.GetBegin();
    while (HBPosition::NodeState const state = at.GetNext(key, value, length, sizeof value)) {
      // The count is shared by all depths, so branches that lead in a circle end too: once it is
      // past 5000, each caller returns at its own next step.
      if (++mSteps > 5000) return;
      if (!key.IsValid()) std::abort();
      if (state == HBPosition::kBranchNode) {
        HBPosition below;
        below.SetAnchor(at);
        // An anchor that didn't move would read the same level again without end.
        if (below.GetAnchorPath() != at.GetAnchorPath()) ReadAll(below);
      }
    }
    while (at.GetPrev(key) != HBPosition::kNoNode && ++mSteps < 5000) {
    }
  }

  static void Change(HBPosition& root) {
    unsigned char const value[900] = {};
    HBKey<255> key;
    for (int i = 0; i < 6; ++i) {
      root.GetBegin();
      if (root.GetNext(key) == HBPosition::kNoNode) break;
      HBKey<255> below(key);
      // The key gets longer only while there is room for it within 255 bytes; a longer one is
      // overwritten in place.
      if (below.Length() < 250) below.Append(HBKey<2>(i));
      root.Put(below, value, 900);
      if (i % 2) root.Delete(key);
      root.GetEnd();
      if (root.GetPrev(key) != HBPosition::kNoNode) root.Put(key, value, 300);
    }
    // Twelve values of 800 bytes are 9600 together, more than two blocks hold, so the nodes can't
    // stay in one page.
    for (int i = 0; i < 12; ++i) root.Put(HBKey<2>(i * 21), value, 800);
    root.DeleteBelow();
  }

  UniversalPath mPath;
  int mSteps = 0;
};

}  // namespace Velmar
