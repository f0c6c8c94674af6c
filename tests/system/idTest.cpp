#include "system/id.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <thread>

namespace {

constexpr uid_t unchanged = static_cast<uid_t>(-1);
constexpr uid_t user = 12345;

// Ids belong to the thread, so each test changes those of a thread of its own.
template <typename Body>
void InThreadAsRoot(Body body) {
    if (geteuid() != 0) {
        GTEST_SKIP() << "only root can change ids";
    }
    std::thread(body).join();
    EXPECT_EQ(geteuid(), 0U) << "the change reached another thread";
}

TEST(Id, SuperUserForOneCall) {
    InThreadAsRoot([] {
        EXPECT_EQ(Id_BeginSuperUser(), unchanged);
        Id_EndSuperUser(unchanged);
        EXPECT_EQ(geteuid(), 0U);

        ASSERT_EQ(Id_SetRESUid(user, user, unchanged), 0);
        EXPECT_TRUE(Id_IsSetUGid());
        const uid_t previous = Id_BeginSuperUser();
        EXPECT_EQ(previous, user);
        EXPECT_EQ(geteuid(), 0U);
        Id_EndSuperUser(previous);
        EXPECT_EQ(geteuid(), user);
    });
}

TEST(Id, WithoutTheRightNothingChanges) {
    InThreadAsRoot([] {
        ASSERT_EQ(Id_SetREGid(user, user), 0);
        ASSERT_EQ(Id_SetGid(user), 0);
        ASSERT_EQ(Id_SetUid(user), 0);
        EXPECT_FALSE(Id_IsSetUGid());
        EXPECT_EQ(Id_SetREUid(unchanged, 0), -1);
        EXPECT_EQ(errno, EPERM);
        EXPECT_EQ(Id_BeginSuperUser(), user);
        EXPECT_EQ(geteuid(), user);
        Id_EndSuperUser(user);
        EXPECT_EQ(geteuid(), user);
    });
}

}  // namespace
