/*
 * Copies what lies below a position into buffers as a run of nodes, and puts such a run back below
 * another position. The copy goes from page to page; when a buffer is full, the slot's key and the
 * count of open lists let the next call go on. Incoming bytes are checked for size, depth and key
 * length before they are put: whole trees in rising order go in together, other nodes singly.
 * Between buffers the reader's state is the path of its open lists.
 */
#include "HBSubTree.h"

#include "HBFile.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/btree/HPosInfo.h"

namespace Velmar {

// The nodes stand as in the pages of a file (HNode.cpp), each before those below it and these before its next
// sibling, with the markers of all lists. A list with the value "hi" under 01:
//   80  02 01 68 69  40

bool HPosInfo::CopyNodesTo(unsigned char* buffer, std::uint32_t& used, std::uint32_t capacity,
                           std::int16_t& depth) {
  // The anchor's own list counts as open, so a depth of 0 at the first call becomes 1, and the end
  // marker of that list brings it back to 0.
  if (depth < 1) depth = 1;
  bool more = EnsurePositioned();
  // After a change the walker may stand in a gap, and what it stands before is the next node all the same.
  if (more && mSlot.state == HBAMSlot::kAfterNode) more = StepToSibling(true);
  mSlot.state = HBAMSlot::kOnNode;
  while (more) {
    // Lists that were deleted meanwhile end here.
    bool const isLost = mSlot.current.level < mSlot.anchorLevel + depth;
    if (!isLost && used < capacity) {
      std::string_view const trees = GetPage().GetTreesInPlace(mSlot.current, capacity - used);
      used += static_cast<std::uint32_t>(
          trees.copy(reinterpret_cast<char*>(buffer + used), trees.size()));  // there may be none
    }
    HNode const node = GetNode();
    std::uint32_t const size = isLost ? 1 : node.Size();
    // The first test keeps capacity - used from wrapping around. The key of the node that did not
    // fit is kept, and no part of the node is written.
    if (used > capacity || size > capacity - used) {
      GetPage().GetKeyOfSlot(mSlot.current, mSlot.currentKey, mSlot.anchorLevel);
      return false;
    }
    // Each round closes one lost list. With anchor level 1, depth 3 and the walker at level 2, two
    // end markers bring depth to 1, and then the node itself is copied.
    if (isLost) {
      buffer[used++] = HNode::kEnd;
      if (--depth == 0) return true;
      continue;
    }
    std::memcpy(buffer + used, node.Bytes(), size);
    used += size;
    if (node.IsEnd()) {
      if (--depth == 0) {
        mSlot.currentKey = kEndOfList;
        return true;
      }
      mSlot.current = GetPage().GetParent(mSlot.current);
      more = StepToSibling(true);
    } else if (HPage::Range const children = GetPage().GetChildRange(mSlot.current); !children.IsEmpty()) {
      ++depth;
      mSlot.current = {static_cast<std::uint16_t>(mSlot.current.level + 1),
                       static_cast<std::uint16_t>(children.first)};
    } else {
      more = StepToSibling(true);
    }
  }
  depth = 0;
  return true;
}

// True means that nothing more will come. After a full buffer it is false, and depth has to be
// handed in again as it was left.
bool SerializeSubTree(unsigned char* buffer, std::uint32_t& used, std::uint32_t capacity, std::int16_t& depth,
                      HBPosition& position) {
  if (!position.IsAssociated()) return false;
  if (!position.IsValid(true)) {
    // Without its last end the receiver knows that it is not whole.
    depth = 0;
    return true;
  }
  FileShare const share(position.GetFilePtr());
  return HPosInfo(position.GetSlot(), HPosInfo::Access::kReadPages)
      .CopyNodesTo(buffer, used, capacity, depth);
}

bool HBPosition::SerializeNode(unsigned char* buffer, std::uint32_t* used, std::uint32_t capacity,
                               std::int16_t& depth) {
  return SerializeSubTree(buffer, *used, capacity, depth, *this);
}

// Expects trees that CountTreesInOrder has accepted, as order and key lengths are not checked
// again. It stops silently once the position is no longer valid, so the caller has to look.
void PutTreesInOrder(HBPosition& position, std::string_view trees) {
  constexpr int kPagesInOneGo = 8;  // then others may have the file
  while (!trees.empty() && position.IsValid(true)) {
    HBRowWriter writer(position);
    for (int pages = 0; pages < kPagesInOneGo && !trees.empty() && position.IsValid(true); ++pages) {
      trees.remove_prefix(writer.PutTrees(trees));
      if (trees.empty()) return;
      HNode const node(reinterpret_cast<unsigned char const*>(trees.data()));
      std::uint32_t const one = HNode::SizeOfTree(node.Bytes(), trees.size());
      HBKey<255> key;
      node.GetKey(key);
      std::uint32_t const head = node.Size() + 1;  // with the begin of its list
      // A node of 2 bytes with 4 bytes of values between its markers makes one 8 and head 3, so
      // the writer gets the 4 bytes from 3 on. A node without a list has one below head and goes
      // to PutTrees.
      if (one <= head || !writer.Put(key, trees.substr(head, one - head - 1))) {
        writer.Pause();
        FileLock const whole(position.GetFilePtr());  // nobody reads it while some of its values are missing
        position.PutTrees(trees.substr(0, one));
      }
      trees.remove_prefix(one);
    }
  }
}

namespace {

// Of the path to a node. Behind that of a list its markers have room, too.
std::uint32_t GetPathLength(std::uint32_t above, HNode node) {
  return above + node.KeyLength() + (node.HasChildren() ? 3 : 1);
}

// How many bytes from here on are such trees. They come from outside.
std::uint32_t CountTreesInOrder(unsigned char const* bytes, std::uint32_t size, int mostDepth,
                                std::uint32_t mostKey) {
  struct List {
    HNode last;
    std::uint32_t keyLength = 0;  // of the path that leads here
  };
  List lists[HSubKeys::kMost + 1];
  // Grows only when depth is 0 again, so a tree that is cut short or breaks a rule is left out
  // with all behind it, while those before it count.
  std::uint32_t whole = 0;
  int depth = 0;
  for (std::uint32_t at = 0; at < size;) {
    HNode const node(bytes + at);
    std::uint32_t const length = node.CheckedSize(size - at);
    if (length == 0 || node.IsBegin() || (node.IsEnd() && depth == 0)) break;
    at += length;
    if (node.IsEnd()) {
      if (--depth == 0) whole = at;
      continue;
    }
    List& list = lists[depth];
    std::uint32_t const key = node.KeyLength();
    if (key == 0 || key > HSubKeys::kLongest || GetPathLength(list.keyLength, node) > mostKey ||
        depth >= mostDepth)
      break;
    // Keys of one list must rise, so an equal key ends the count as well.
    if (list.last.Bytes() && list.last.Compare(HSubKey(node.KeyBytes(), key)) >= 0) break;
    list.last = node;
    if (!node.HasChildren()) {
      if (node.DataLength() > HBFile::GetChunkSize()) break;
      if (depth == 0) whole = at;
      continue;
    }
    // The begin marker is consumed here, so one met at the top of the loop is out of place. The
    // end of the bytes is tested before the marker is read.
    if (node.DataLength() != 0 || ++depth >= mostDepth || at == size || !HNode(bytes + at++).IsBegin()) break;
    lists[depth] = {{}, list.keyLength + key + 1};
  }
  return whole;
}

}  // namespace

bool ReadTreesInOrder(std::string_view bytes, HBAbstractKey const& path, std::string& trees) {
  if (!bytes.empty() && static_cast<unsigned char>(bytes.front()) == HNode::kBegin) bytes.remove_prefix(1);
  std::uint32_t const size = CountTreesInOrder(
      reinterpret_cast<unsigned char const*>(bytes.data()), static_cast<std::uint32_t>(bytes.size()),
      HSubKeys::kMost - path.SubKeyCount(), 255 - static_cast<std::uint32_t>(path.Length()));
  trees = bytes.substr(0, size);
  // For 80 02 01 68 69 40 the begin is taken off, 4 of the 5 bytes left are trees, and the last
  // one is the end: true. When it is false, trees still holds the sound part in front.
  return size + 1 == bytes.size() && static_cast<unsigned char>(bytes.back()) == HNode::kEnd;
}

// True when the transfer is over, by the last end marker or by a failure, which failed tells
// apart; false when the next buffer is wanted. openList must come back unchanged, as depth is
// counted from it.
bool DeserializeSubTree(unsigned char const* buffer, std::uint32_t begin, std::uint32_t end,
                        HBKey<255>& openList, HBPosition& position, bool& failed) {
  failed = false;
  if (!position.IsAssociated()) return true;
  FileLock const lock(position.GetFilePtr());
  auto const fail = [&] { return failed = true; };
  int depth = openList.SubKeyCount();
  HBKey<255> const anchor = position.GetAnchorPath();
  int const mostDepth = HSubKeys::kMost - anchor.SubKeyCount();
  std::uint32_t const mostKey = 255 - anchor.Length();
  for (std::uint32_t at = begin; at < end;) {
    if (std::uint32_t const trees =
            depth == 0 ? CountTreesInOrder(buffer + at, end - at, mostDepth, mostKey) : 0;
        trees != 0) {
      PutTreesInOrder(position, HNode(buffer + at).GetBytes(trees));
      if (!position.IsValid(true)) return fail();
      at += trees;
      continue;
    }
    HNode const node(buffer + at);
    std::uint32_t const size = node.CheckedSize(end - at);
    if (size == 0 || !position.IsValid(true)) return fail();
    at += size;
    if (node.IsBegin()) continue;
    if (node.IsEnd()) {
      // With no list open this is the end of the anchor's own list; bytes behind it are not read.
      if (--depth < 0) return true;
      openList.TruncateLast();
      continue;
    }
    std::uint32_t const length = node.KeyLength();
    if (length == 0 || length > HSubKeys::kLongest || GetPathLength(openList.Length(), node) > mostKey ||
        depth >= mostDepth)
      return fail();
    HBKey<255> key(openList);
    key.Append(node.KeyBytes(), static_cast<int>(length));
    if (node.HasChildren()) {
      if (node.DataLength() != 0 || ++depth >= mostDepth) return fail();
      position.PutNode(key);
      openList = key;
    } else {
      if (node.DataLength() > HBFile::GetChunkSize()) return fail();
      position.Put(key, node.Data(), node.DataLength());
    }
  }
  return false;
}

}  // namespace Velmar
