/*
 * Checks that errors of disks, key safes, V2I and snapshots are translated into the expected
 * automation codes, by a table of calls and results.
 */
#include "disk/quvTranslateDisk.h"

#include <gtest/gtest.h>

#include <cerrno>

#include "support/logCapture.h"

namespace {

TEST(QuvTranslateDisk, ErrorsOfDisksHaveAutomationCodes) {
    // Made before the table, because the calls run while the table is built and one of them, with
    // 3 and 12, logs the line that is looked for at the end.
    const LogCapture log;
    // Some disk errors carry a detail above their own code, shifted by 8, 12 or 16 bits depending
    // on the error: 3015 << 8 | DISKLIB_PLUGIN comes out as 3015.
    const struct {
        QuvError error;
        QuvError expected;
    } cases[] = {
        {Quv_TranslateDiskLibError(DISKLIB_ASYNC), 0},
        {Quv_TranslateDiskLibError(DISKLIB_NOTENCDESC), 16020},
        {Quv_TranslateDiskLibError(10 << 12 | DISKLIB_FILEIO), 8},
        {Quv_TranslateDiskLibError(ENOSPC << 16 | DISKLIB_SYSTEM), 8},
        {Quv_TranslateDiskLibError(9 << 8 | DISKLIB_IOMGR), 14005},
        {Quv_TranslateDiskLibError(3015 << 8 | DISKLIB_PLUGIN), 3015},
        {Quv_TranslateDiskLibError(10 << 8 | DISKLIB_THIRDPARTY), 13},
        {Quv_TranslateDiskLibError(1 << 8 | DISKLIB_SNAPSHOT), 13019},
        {Quv_TranslateDiskLibError(2 << 8 | DISKLIB_SNAPSHOT), 13000},
        {Quv_TranslateDiskLibError(DISKLIB_BLKLSTDEPRECATED), 1},
        {Quv_TranslateDiskLibError(DISKLIB_X_FS), 1},
        {Quv_TranslateKeySafeError(KEYSAFE_ERROR_LOCKED), 17010},
        {Quv_TranslateKeySafeError(static_cast<KeySafeError>(99)), 1},
        {Quv_TranslateV2IError(3), 16045},
        {Quv_TranslateV2IError(-1), 1},
        {Quv_TranslateSnapshotError(3, 6), 4},
        {Quv_TranslateSnapshotError(3, 12), 7},
        {Quv_TranslateSnapshotError(5, DISKLIB_NOSPACE), 8},
        {Quv_TranslateSnapshotError(5, DISKLIB_BLKLSTDEPRECATED), 13002},
        {Quv_TranslateSnapshotError(16, 0), 13012},
        {Quv_TranslateSnapshotError(33, 0), 1},
    };
    for (const auto& one : cases) {
        EXPECT_EQ(one.error, one.expected) << &one - cases;
    }
    EXPECT_TRUE(log.has("Quv_TranslateSnapshotError: file IO error = 12\n"));
}

}  // namespace
