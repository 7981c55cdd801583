/*
 * Checks the address ranges at their edges and the look-up with numeric, local and unknown names.
 * The look-ups go through the system's resolver, and so depend on how the machine is set up.
 */
#include "base/net/sockets/host_addresses.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <system_error>

namespace brask {
namespace {

TEST(HostAddresses, PrivateOnesAreKnownByTheirRanges) {
  for (const std::string address : {"0.1.2.3",
                                    "10.0.0.1",
                                    "100.64.0.1",
                                    "100.127.255.255",
                                    "127.0.0.1",
                                    "169.254.169.254",
                                    "172.16.0.1",
                                    "172.31.255.255",
                                    "192.0.0.8",
                                    "192.168.1.1",
                                    "224.0.0.1",
                                    "255.255.255.255",
                                    "::",
                                    "::1",
                                    "ff02::1",
                                    "fc00::1",
                                    "fd12::1",
                                    "fe80::1",
                                    "febf::1",
                                    "::ffff:10.0.0.1",
                                    "fe80::1%eth0",
                                    "example.org",
                                    ""}) {
    EXPECT_TRUE(is_private_address(address)) << address;
  }
  // Neighbours just outside the ranges, which a prefix one bit too short would let in. fec0::1
  // comes right after the link-local block, which ends with febf.
  for (const std::string address :
       {"1.1.1.1", "100.63.255.255", "100.128.0.0", "172.15.0.1", "172.32.0.1", "192.1.0.1",
        "223.255.255.255", "2001:db8::1", "fec0::1", "::ffff:8.8.8.8"}) {
    EXPECT_FALSE(is_private_address(address)) << address;
  }
}

TEST(HostAddresses, AreLookedUp) {
  EXPECT_THAT(look_up("127.0.0.1"), testing::ElementsAre("127.0.0.1"));
  EXPECT_THAT(look_up("[2001:db8::7]"), testing::ElementsAre("2001:db8::7"));
  // Which family localhost has depends on the machine, so either is enough.
  EXPECT_THAT(look_up("localhost"),
              testing::AnyOf(testing::Contains("127.0.0.1"), testing::Contains("::1")));
  // The top-level name "invalid" is reserved and never resolves.
  EXPECT_THROW(look_up("no-such-host.invalid"), std::system_error);
}

}  // namespace
}  // namespace brask
