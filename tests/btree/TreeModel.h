/*
 * Makes random changes to a stored tree and to a copy of it in nested maps, and reports where the
 * two differ. ChangeAtRandom chooses a path and a kind of change and applies it to both sides;
 * WalkAtRandom moves positions that outlive such changes and predicts from the maps where each
 * step must lead. Mismatches met on the way are kept in `wrong`, which Compare returns before it
 * looks at the tree itself. The position handed in must stand for the same place in each call, as
 * the model starts there.
 */
#pragma once

#include <map>
#include <random>
#include <string>
#include <vector>

#include "HBPosition.h"

namespace Velmar {

// What a tree of nodes should hold, in memory, with changes at random that are made to both.
class TreeModel {
public:
  // Either a list, with any number of children, or a leaf with a value; a list has an empty value
  // and a leaf has no children.
  struct Node {
    bool isList = false;
    std::string value;
    std::map<std::string, Node> children;  // bytes order as keys do
  };
  using Path = std::vector<std::string>;

  // The root is a list from the start, so an empty path leads to something that can be walked.
  explicit TreeModel(std::uint64_t seed) : mRandom(seed) { root.isList = true; }

  // An empty path gives the empty key, which stands for the anchor itself.
  static HBKey<255> ToKey(Path const& path) {
    HBKey<255> key(KNull);
    for (std::string const& part : path)
      key.Append(reinterpret_cast<unsigned char const*>(part.data()), static_cast<int>(part.size()));
    return key;
  }

  // Puts and deletes below a position's anchor, of `longest` bytes at most.
  void ChangeAtRandom(HBPosition& at, std::uint32_t longest, bool grows) {
    Path const path = ChoosePath();
    HBKey<255> const key = ToKey(path);
    std::uint32_t const kind = mRandom() % 100;
    // Of 100 changes, 95 put a value while the tree grows and 35 while it shrinks. One makes an
    // empty list, and the remaining 4 or 64 are deletes.
    if (kind < (grows ? 95 : 35)) {
      std::string const value = MakeValue(longest);
      at.Put(key, value.data(), static_cast<std::uint32_t>(value.size()));
      Put(path, value);
    } else if (kind < (grows ? 96 : 36)) {
      at.PutNode(key);
      Node& node = Make(path);
      // Whatever was at this key goes, value or children, and an empty list takes its place.
      node = {};
      node.isList = true;
    } else if (path.size() > 1 || mRandom() % 32 == 0) {  // most of a tree lies below few nodes
      bool const deleted = at.Delete(key);
      // Both sides must agree on whether there was something to delete, not only on what is left.
      if (deleted != Delete(path)) wrong = "delete of " + key.KeyToText().ToUTF8();
    }
  }

  // Takes one step with one of several positions, which stay where they are while the tree changes around
  // them.
  void WalkAtRandom(HBPosition const& at) {
    Walker& walker = walkers[mRandom() % std::size(walkers)];
    Node const* const list = Find(walker.path);
    bool const forward = mRandom() % 8 != 0;
    HBKey<255> key(KNull);
    // A step back is taken about once in eight, so that walkers get on and reach the end.
    bool const found = (forward ? walker.at.GetNext(key) : walker.at.GetPrev(key)) != HBPosition::kNoNode;
    std::string const* expected = nullptr;
    // A list may have been deleted and made again under the same path. The position has then lost
    // its anchor and must find nothing, though the model has such a list.
    if (list && list->isList && walker.at.IsAssociated()) {
      auto const& children = list->children;
      if (forward) {
        // Works also when the child at `last` has been deleted. With a and c left and `last` at b,
        // upper_bound gives c for a step forward; backwards, lower_bound gives c as well and the
        // one before it is a.
        auto const next = walker.last.empty() ? children.begin() : children.upper_bound(walker.last);
        if (next != children.end()) expected = &next->first;
      } else if (!walker.last.empty()) {
        auto const here = children.lower_bound(walker.last);
        if (here != children.begin()) expected = &std::prev(here)->first;
      }
    }
    if (found != (expected != nullptr) || (found && !(key == ToKey({*expected})))) {
      wrong = "walked from " + ToKey({walker.last}).KeyToText().ToUTF8() + " below " +
              ToKey(walker.path).KeyToText().ToUTF8() + " to " + key.KeyToText().ToUTF8();
    }
    if (found) {
      walker.last = *expected;
      return;
    }
    // At the end, or its anchor has gone: on to another one.
    walker = {};
    // Goes down from the root, with two chances in three at each level, and stops before a leaf.
    // The path may stay empty, and the walker then goes through the top list.
    Node const* node = &root;
    while (!node->children.empty() && mRandom() % 3 != 0) {
      auto child = node->children.begin();
      std::advance(child, mRandom() % std::min<std::size_t>(node->children.size(), 20));
      if (!child->second.isList) break;
      walker.path.push_back(child->first);
      node = &child->second;
    }
    walker.at.GetAnchor(at, ToKey(walker.path));
    // Matches the empty `last`: both stand before the first child.
    walker.at.GetBegin();
  }

  // The first difference between the model and what is stored, read forwards and backwards; empty for none.
  std::string Compare(HBPosition const& at) const { return wrong.empty() ? Compare(root, at) : wrong; }

  Node root;
  // The latest mismatch met during changes and walks; one that follows replaces it.
  std::string wrong;
  // `at` is anchored at `path` and stands at `last`, so the three have to change together.
  struct Walker {
    HBPosition at;
    Path path;
    std::string last;  // the child where it stands; empty before the first
  } walkers[16];

private:
  // Null if a part of the path is missing, and the root for an empty path.
  Node const* Find(Path const& path) const {
    Node const* node = &root;
    for (std::string const& part : path) {
      auto const child = node->children.find(part);
      if (child == node->children.end()) return nullptr;
      node = &child->second;
    }
    return node;
  }

  Path ChoosePath() {
    Path path;
    Node const* node = &root;
    // Each part costs its length and one byte more. After a part of 219 bytes 30 are left, enough
    // for another of 29 at most.
    std::size_t room = 250;  // some are left for the pieces of long values
    do {
      std::string part;
      if (node && !node->children.empty() && mRandom() % 3 != 0) {
        // Starts at a random byte and goes up to seven children further, but not past the last
        // one. If nothing follows that byte, it starts at the first child.
        auto child = node->children.lower_bound(std::string(1, static_cast<char>(mRandom())));
        if (child == node->children.end()) child = node->children.begin();
        std::advance(child,
                     std::min<std::size_t>(mRandom() % 8, std::distance(child, node->children.end()) - 1));
        part = child->first;
        node = &child->second;
      } else {
        // Most keys are short, and many begin alike.
        std::size_t const length = mRandom() % 8 ? 1 + mRandom() % 4 : 1 + mRandom() % 219;
        // Three bytes in four are 0, 127 or 254, which gives many keys a common begin and covers
        // both ends of the byte order; the rest can be anything.
        for (std::size_t i = 0; i < length; ++i)
          part += static_cast<char>(mRandom() % 4 ? mRandom() % 3 * 127 : mRandom());
        node = nullptr;
      }
      if (part.size() + 1 > room) break;
      room -= part.size() + 1;
      path.push_back(part);
    } while (path.size() < 15 && mRandom() % 5 < 3);
    return path.empty() ? Path{"x"} : path;
  }

  std::string MakeValue(std::uint32_t longest) {
    // Three values in four have less than 60 bytes. The others go up to `longest` itself, hence
    // the + 1, and may be empty too.
    std::uint32_t const length = mRandom() % 4 ? mRandom() % 60 : mRandom() % (longest + 1);
    std::string value(length, ' ');
    for (char& c : value) c = static_cast<char>(mRandom());
    return value;
  }

  // Creates what is missing on the way. Each node above the last becomes a list and loses its
  // value, while the last one is returned as it was, for the caller to fill.
  Node& Make(Path const& path) {
    Node* node = &root;
    for (std::string const& part : path) {
      node->isList = true;
      node->value.clear();
      node = &node->children[part];
    }
    return *node;
  }

  void Put(Path const& path, std::string const& value) {
    Node& node = Make(path);
    node = {};
    // Longer values are stored as a list of pieces, which the model has to copy. For 2500 bytes,
    // child 0 holds the length as 00 00 09 C4, and children 1 to 3 hold 1000, 1000 and 500 bytes.
    // Only the two low bytes of the length are written, so a value must stay below 65536 bytes.
    if (value.size() <= 1000) {
      node.value = value;
      return;
    }
    node.isList = true;
    std::uint32_t const size = static_cast<std::uint32_t>(value.size());
    node.children[std::string(1, '\0')].value = {0, 0, static_cast<char>(size >> 8), static_cast<char>(size)};
    for (std::uint32_t i = 0; i * 1000 < size; ++i)
      node.children[std::string(1, static_cast<char>(i + 1))].value = value.substr(i * 1000, 1000);
  }

  // Removes the node with all that is below it. The lists above stay, even if they become empty.
  // False means that nothing was there; the path must have at least one part.
  bool Delete(Path const& path) {
    Node* node = &root;
    for (std::size_t i = 0; i + 1 < path.size(); ++i) {
      auto const child = node->children.find(path[i]);
      if (child == node->children.end()) return false;
      node = &child->second;
    }
    return node->children.erase(path.back()) != 0;
  }

  // Walks one list in the order of the map and calls itself for each list inside it. The buffer of
  // 1000 bytes is enough, as the model has longer values in pieces.
  static std::string Compare(Node const& node, HBPosition const& at) {
    HBPosition walk(at);
    walk.GetBegin();
    HBKey<255> key;
    char value[1000];
    std::uint32_t size = 0;
    for (auto const& [part, child] : node.children) {
      HBPosition::NodeState const state = walk.GetNext(key, value, size, sizeof value);
      std::string const name = ToKey({part}).KeyToText().ToUTF8();
      if (state == HBPosition::kNoNode) return "missing " + name;
      if (!(key == ToKey({part}))) return "found " + key.KeyToText().ToUTF8() + " for " + name;
      if (state != (child.isList ? HBPosition::kBranchNode : HBPosition::kLeafNode))
        return name + " is of the other kind";
      if (!child.isList && std::string(value, size) != child.value) return "other value at " + name;
      if (!child.isList) continue;
      // A position of its own, so that `walk` keeps its place in this list.
      HBPosition below;
      below.SetAnchor(walk);
      if (std::string const found = Compare(child, below); !found.empty()) return name + "." + found;
    }
    if (walk.GetNext(key) != HBPosition::kNoNode) return "also found " + key.KeyToText().ToUTF8();
    // The step that found nothing has left `walk` behind the last child, so the way back has to
    // meet each child again, from the last to the first.
    for (auto child = node.children.rbegin(); child != node.children.rend(); ++child) {
      if (walk.GetPrev(key) == HBPosition::kNoNode || !(key == ToKey({child->first})))
        return "backwards at " + ToKey({child->first}).KeyToText().ToUTF8();
    }
    return walk.GetPrev(key) == HBPosition::kNoNode ? "" : "backwards past the begin";
  }

  // The one source of all choices: the same seed repeats a run, and one draw more or less changes
  // everything that follows.
  std::mt19937_64 mRandom;
};

}  // namespace Velmar
