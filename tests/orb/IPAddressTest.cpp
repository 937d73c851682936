#include "IPAddress.h"

#include <gtest/gtest.h>

#include "RCNetAddress.h"

namespace Velmar {

namespace {

std::string Show(IPAddress const& address) {
  return std::to_string(address.GetAddressType()) + " " + address.GetAddress().ToUTF8();
}

TEST(IPAddressTest, HasOneFormForEachAddress) {
  for (auto const& [text, expected] : std::initializer_list<std::pair<char const*, char const*>>{
           {"2001:0DB8:0000:0000:0000:0000:0000:0001", "6 [2001:db8::1]"},
           {"::1", "6 [::1]"},
           {" [::1]\t", "6 [::1]"},
           {"0:0:0:0:0:0:0:0", "6 [::]"},
           {"1:0:2:0:0:3:0:4", "6 [1:0:2::3:0:4]"},
           {"1:2:3:4:5:6:7:0", "6 [1:2:3:4:5:6:7::]"},
           {"1::2:0:0:0", "6 [1::2:0:0:0]"},
           {"::ffff:192.0.2.1", "5 192.0.2.1"},
           {"::ffff:c000:201", "5 192.0.2.1"},
           {"::192.0.2.1", "6 [::192.0.2.1]"},
           {"fe80::1%4", "6 [fe80::1]"},
           {"192.0.2.1", "4 192.0.2.1"},
           {"printer.local", "4 printer.local"},
       })
    EXPECT_EQ(Show(IPAddress::ParseAddress(unistring::FromASCII(text))), expected) << text;
  for (char const* const text :
       {"", " ", "[]", "[::1", "::1]", "::", "1::", "1::2::3", "12345::1", "1:2:3:4:5:6:7:8:9", "1:2:3",
        "1:2:3:4:5:6:7:g", "fe80::1%eth0:1", "1.2.3.4::1", "1::1.2.3.4:5", "2001::ffff:1.2.3.4", ":::", ":1"})
    EXPECT_EQ(IPAddress::ParseAddress(unistring::FromASCII(text)).GetAddressType(), IPAddress::kInvalid)
        << text;
  unsigned char const bytes[16] = {0x20, 1, 0xD, 0xB8, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 9};
  EXPECT_EQ(Show(IPv6Address(bytes)), "6 [2001:db8::9]");
  EXPECT_EQ(Show(IPv4Address(bytes)), "4 32.1.13.184");
}

TEST(IPAddressTest, KnowsWhatIsPrivate) {
  for (char const* const text : {"10.1.1.1", "172.16.0.1", "172.31.9.9", "192.168.1.1"})
    EXPECT_FALSE(IPAddress::IsPublicNetworkAddress(2, unistring::FromASCII(text))) << text;
  for (char const* const text :
       {"172.15.1.1", "172.32.1.1", "172.200.1.1", "192.169.1.1", "11.1.1.1", "1.2.3"})
    EXPECT_TRUE(IPAddress::IsPublicNetworkAddress(2, unistring::FromASCII(text))) << text;
  EXPECT_FALSE(IPAddress::IsPublicNetworkAddress(23, u"FD00::1"));
  EXPECT_TRUE(IPAddress::IsPublicNetworkAddress(23, u"2001:db8::1"));
  for (char const* const text : {"127.0.0.1", "::1", "[::1]", "localhost"})
    EXPECT_TRUE(IPAddress::IsAddressOneOfMine(unistring::FromASCII(text))) << text;
  for (unistring const& own : IPAddress::GetAddressList(2, false, false))
    EXPECT_TRUE(IPAddress::IsAddressOneOfMine(own));
  EXPECT_FALSE(IPAddress::IsAddressOneOfMine(u"192.0.2.1"));
}

TEST(RCNetAddressTest, ReadsAddressesWithAndWithoutPort) {
  for (auto const& [text, address, port] : std::initializer_list<std::tuple<char const*, char const*, int>>{
           {"192.168.1.2:5004", "192.168.1.2", 5004},
           {"192.168.1.2", "192.168.1.2", 5003},
           {"[fe80::1]:5004", "[fe80::1]", 5004},
           {"[fe80::1]", "[fe80::1]", 5003},
           {"fe80::1", "[fe80::1]", 5003},
           {"[1.2.3.4]:80", "[1.2.3.4]:80", 5003},
           {"]fe80::1[:1", "]fe80::1[:1", 5003},
           {"myhost.local.", "myhost.local", 5003},
           {"myhost.local.:5005", "myhost.local", 5005},
       }) {
    RCNetAddress const read(unistring::FromASCII(text));
    EXPECT_EQ(read.GetAddressString().ToUTF8(), address) << text;
    EXPECT_EQ(read.GetPort(), port) << text;
  }
  EXPECT_TRUE(RCNetAddress().IsDontCareAddress());
  EXPECT_EQ(RCNetAddress(u"host").GetAddressPortString(false), u"host");
  EXPECT_EQ(RCNetAddress(u"host").GetAddressPortString(true), u"host:5003");
  EXPECT_EQ(RCNetAddress(u"host:1").GetAddressPortString(false), u"host:1");
  EXPECT_EQ(RCNetAddress(u"[::2]").GetAddressNoBrackets(), u"::2");
  EXPECT_TRUE(RCNetAddress(u"HOST:1") == RCNetAddress(u"host:1"));
  EXPECT_FALSE(RCNetAddress(u"host:1") == RCNetAddress(u"host:2"));
}

TEST(RCNetAddressTest, ResolvesNamesAndThisMachine) {
  RCNetAddress host(u"localhost");
  EXPECT_TRUE(host.ResolveAddress());
  EXPECT_TRUE(host.IsLoopbackAddress());
  RCNetAddress literal(u"192.0.2.1");
  EXPECT_FALSE(literal.ResolveAddress());
  EXPECT_EQ(literal.GetAddressString(), u"192.0.2.1");
  RCNetAddress list(u"192.0.2.1\r192.0.2.2");
  EXPECT_TRUE(list.ResolveAddress());
  EXPECT_EQ(list.GetAddressString(), u"192.0.2.1");
  for (unistring const& own : RCNetAddress::GetLocalAddressList(2)) {
    RCNetAddress mine(own);
    EXPECT_TRUE(mine.ResolveAddress());
    EXPECT_EQ(mine.GetAddressString(), u"127.0.0.1");
    EXPECT_EQ(mine.GetResolvedAddress(0), u"127.0.0.1");
  }
}

TEST(RCNetAddressTest, StandsInThePathsOfHostedFiles) {
  for (char const* const text : {"10.0.0.5", "10.0.0.5:5004", "[2001:db8::1]", "[2001:db8::1]:5004",
                                 "[fe80::1%eth0]", "[fe80::1%eth0]:5004", "host.example.com"}) {
    RCNetAddress const address(unistring::FromASCII(text));
    UniversalPath path;
    MakePathFromNetAddress(path, address, u"Sales");
    EXPECT_TRUE(path.IsHosted());
    EXPECT_EQ(path.GetPath(), u"/" + address.GetAddressPortString(false) + u"/");
    EXPECT_EQ(path.GetName(), u"Sales");
    EXPECT_TRUE(MakeNetAddressFromPath(path) == address) << text;
  }
  EXPECT_EQ(MakeNetAddressFromPath(UniversalPath(u"/data/Sales.jkd12")).GetAddressString(), u"");
}

}  // namespace

}  // namespace Velmar
