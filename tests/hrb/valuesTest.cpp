// Identities, names and paths of first-class disks.
#include <gtest/gtest.h>

#include "hrb/identities.h"
#include "hrb/paths.h"

namespace {

using namespace HrbLib;

// Checks how identities, names and paths are read, cut and refused, without a host or a datastore.
// Each test mixes values that must pass with near misses. The refusals record errors, which are
// cleared at the end of each test so that none is left for the next.
TEST(IdentitiesTest, TakeOnlyTheSpacedForm) {
    const std::string text = "00 11 22 33 44 55 66 77-88 99 aa bb cc dd ee ff";
    std::shared_ptr<DiskUuid> uuid;
    ASSERT_EQ(DiskUuid::FromString(text.c_str(), uuid), ECode::Success);
    EXPECT_EQ(uuid->AsString(), text);
    EXPECT_EQ(uuid->AsHexString(), "00112233445566778899aabbccddeeff");
    EXPECT_EQ(uuid->AsCatalogKey().ToString(), "d:" + text);

    const std::string voidText = "00 00 00 00 00 00 00 00-00 00 00 00 00 00 00 00";
    // Refused are an empty text, zeros only, a space too many and a first digit too few. The
    // identity read before must survive each refusal.
    for (const std::string& refused : {std::string(), voidText, text + " ", text.substr(1)}) {
        EXPECT_EQ(DiskUuid::FromString(refused.c_str(), uuid), ECode::InvalidData) << refused;
        EXPECT_EQ(uuid->AsString(), text);
    }
    std::shared_ptr<SnapshotUuid> snapshot;
    // Zeros only are allowed for a snapshot, unlike for a disk.
    EXPECT_EQ(SnapshotUuid::FromString(voidText.c_str(), snapshot), ECode::Success);
    std::shared_ptr<ConsumerId> consumer;
    // The lowest byte of each number comes first: 0x7766554433221100 gives 00 11 22 up to 77, and
    // the second number gives 88 up to ff.
    EXPECT_EQ(ConsumerId::Create(0x7766554433221100, 0xffeeddccbbaa9988, consumer), ECode::Success);
    EXPECT_EQ(consumer->AsString(), text);
    tse::IgnoreError();
}

TEST(IdentitiesTest, CutNamesBetweenCharacters) {
    EXPECT_EQ(ObjectName::Normalize(" \tname\n "), "name");
    // The dots count towards the limit of 128 bytes: 125 letters and 3 dots.
    EXPECT_EQ(ObjectName::Normalize(std::string(200, 'a')), std::string(125, 'a') + "...");
    // The character after the 124 letters has two bytes, and a cut at 125 would split it. It is
    // left out as a whole, which gives 127 bytes.
    EXPECT_EQ(ObjectName::Normalize(std::string(124, 'a') + "\xC3\xA9 and more"),
              std::string(124, 'a') + "...");
    std::shared_ptr<ObjectName> name;
    EXPECT_EQ(ObjectName::Create("   ", name), ECode::InvalidArgument);
    EXPECT_TRUE(ObjectName::Validate(std::string(128, 'a')));
    EXPECT_FALSE(ObjectName::Validate(std::string(129, 'a')));
    // Validate doesn't trim as Normalize does, so the tab at the end makes the name invalid.
    EXPECT_FALSE(ObjectName::Validate("a\t"));
    tse::IgnoreError();
}

TEST(DiskPathsTest, KnowWhatEachDatastoreAllows) {
    const std::string volumes = "/garn/volumes/";
    const std::string container = "0123456789abcdef-0123456789ABCDEF/";
    const std::string uuid = "00112233-4455-6677-8899-aabbccddeeff/";
    // An ordinary volume takes a disk at its top or in a directory. The other two kinds of paths
    // need a container and a directory in a form of their own, be it a UUID, naa. with 16 digits
    // or 32 digits.
    for (const std::string& path :
         {volumes + "ds/a.kelp", volumes + "ds/dir/a-flat.kelp",
          DiskPath::kBrelStart + container + uuid + "a.kelp",
          DiskPath::kPloxStart + container + "rfc4122." + uuid + "a.kelp",
          DiskPath::kPloxStart + container + "naa.0123456789abcdef/a.kelp",
          DiskPath::kPloxStart + container + std::string(32, 'a') + "/a.kelp"}) {
        EXPECT_TRUE(DiskPath::Validate(path)) << path;
    }
    // Each path has one thing wrong, such as a double slash, capitals in the extension, a UUID
    // short of a digit, no directory below the container, or naa. with 20 digits.
    for (const std::string& path :
         {std::string(), volumes + "ds//a.kelp", volumes + "ds/a.KELP",
          std::string("/garn/volume/ds/a.kelp"),
          DiskPath::kBrelStart + container + uuid.substr(1) + "a.kelp",
          DiskPath::kBrelStart + container + "a.kelp",
          DiskPath::kPloxStart + container + "naa.0123456789abcdef0123/a.kelp"}) {
        EXPECT_FALSE(DiskPath::Validate(path)) << path;
    }

    std::string datastore, component, rest;
    const auto split = [&](const std::string& path) {
        return DatastorePath::GetPathComponents(path, datastore, component, rest);
    };
    // Only the first directory is the component, and deeper ones stay in the rest. The datastore
    // ends with a slash even if the path had none, as the next case shows.
    ASSERT_EQ(split(volumes + "ds1/dir/sub/a.kelp"), ECode::Success);
    EXPECT_EQ(datastore + "|" + component + "|" + rest, volumes + "ds1/|dir|sub/a.kelp");
    ASSERT_EQ(split(volumes + "ds1"), ECode::Success);
    EXPECT_EQ(datastore + "|" + component + "|" + rest, volumes + "ds1/||");
    EXPECT_EQ(split("/garn"), ECode::InvalidArgument);

    std::string path;
    EXPECT_EQ(DatastorePath::GetPathFromComponents(volumes + "ds1/", "dir", "a.kelp", path),
              ECode::Success);
    EXPECT_EQ(path, volumes + "ds1/dir/a.kelp");
    EXPECT_EQ(DatastorePath::GetPathFromComponents(volumes + "ds1", "", "", path),
              ECode::InvalidArgument);
    std::shared_ptr<DiskPath> disk;
    std::shared_ptr<DatastorePath> root;
    // The refused call above must have left path as it was, since the disk is made from it.
    ASSERT_EQ(DiskPath::Create(path, disk), ECode::Success);
    ASSERT_EQ(disk->ExtractDatastorePath(root), ECode::Success);
    EXPECT_EQ(root->Value(), volumes + "ds1/");
    ASSERT_EQ(DatastorePath::Create("/garn/volumes/plox:x", root), ECode::Success);
    // The format follows from the name alone, as no such datastore exists here.
    EXPECT_EQ(root->GetDeltaDiskFormat(), 1);
    EXPECT_EQ(DatastorePath::Create("/", root), ECode::InvalidArgument);
    tse::IgnoreError();
}

}  // namespace
