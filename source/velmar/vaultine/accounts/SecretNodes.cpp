#include "vaultine/accounts/SecretNodes.h"

#include <algorithm>
#include <array>
#include <span>
#include <vector>

#include "DBKeys.h"

namespace Velmar {

namespace {

// By their sub-keys, all of one byte but those of members.
constexpr unsigned char kMember = 0;
constexpr std::array<unsigned char, 5> kSecrets[] = {
    {0x17, 0x01, 0x01, 0x06},           // of the usual login
    {0x17, 0x01, 0x05, kMember, 0x06},  // of an account
    {0x20, 0x05, kMember, 0x73},        // of an external source: name, password, principal
    {0x20, 0x05, kMember, 0x74},
    {0x20, 0x05, kMember, 0x79}};

std::size_t DepthOf(std::array<unsigned char, 5> const& secret) noexcept { return secret[4] == 0 ? 4 : 5; }

bool Fits(HBAbstractKey const& part, unsigned char wanted) noexcept {
  return wanted == kMember || (part.Length() == 2 && part[2] == wanted);
}

// Whether the place is that of a secret, or lies on the way to it.
bool LeadsTo(HBAbstractKey const& place, std::array<unsigned char, 5> const& secret) noexcept {
  std::size_t const depth = static_cast<std::size_t>(place.SubKeyCount());
  HBKey<255> part;
  if (depth > DepthOf(secret)) return false;
  for (std::size_t i = 0; i < depth; ++i) {
    place.Extract(part, static_cast<int>(i) + 1);
    if (!Fits(part, secret[i])) return false;
  }
  return true;
}

// Those that are there, by their paths below the place.
void Descend(HBPosition const& nodes, std::span<unsigned char const> way, HBKey<255> const& path,
             std::vector<HBKey<255>>& found) {
  if (way.empty()) {
    found.push_back(path);
    return;
  }
  HBPosition children(nodes);
  if (!path.IsEmpty() && !children.GetAnchor(nodes, path)) return;
  HBKey<255> child(KNull);
  for (children.GetBegin(); children.GetNext(child) != HBPosition::kNoNode;) {
    if (!Fits(child, way.front())) continue;
    HBKey<255> deeper(path);
    deeper.Append(child);
    Descend(nodes, way.subspan(1), deeper, found);
  }
}

std::vector<HBKey<255>> Find(HBPosition const& nodes, HBAbstractKey const& place) {
  std::vector<HBKey<255>> found;
  for (auto const& secret : kSecrets) {
    auto const depth = static_cast<std::size_t>(place.SubKeyCount());
    if (depth < DepthOf(secret) && LeadsTo(place, secret))
      Descend(nodes, std::span(secret).subspan(depth, DepthOf(secret) - depth), HBKey<255>(KNull), found);
  }
  return found;
}

}  // namespace

bool SecretNodes::MayLieBelow(HBAbstractKey const& place) noexcept {
  return std::any_of(std::begin(kSecrets), std::end(kSecrets),
                     [&](auto const& secret) { return LeadsTo(place, secret); });
}

bool SecretNodes::IsOne(HBAbstractKey const& place) noexcept {
  return std::any_of(std::begin(kSecrets), std::end(kSecrets), [&](auto const& secret) {
    HBKey<255> whole(place);
    while (static_cast<std::size_t>(whole.SubKeyCount()) > DepthOf(secret)) whole.TruncateLast();
    return static_cast<std::size_t>(whole.SubKeyCount()) == DepthOf(secret) && LeadsTo(whole, secret);
  });
}

void SecretNodes::Hide(HBPosition& copy, HBAbstractKey const& place) {
  for (HBKey<255> const& below : Find(copy, place)) copy.Put(below, nullptr, 0);
}

void SecretNodes::Restore(HBPosition& sent, HBAbstractKey const& place, HBPosition const& file) {
  HBPosition const stored(file, place);
  for (HBKey<255> const& below : Find(sent, place)) {
    char first = 0;
    std::uint32_t size = 0;
    if (sent.Get(below, &first, size, 1) != HBPosition::kLeafNode || size > 0) continue;
    if (!stored.IsAssociated() || !sent.CopyFrom(stored, below, 0, nullptr)) sent.Delete(below);
  }
}

}  // namespace Velmar
