// Storages in a folder of their own, on a host that locks files.
#pragma once

#include <gtest/gtest.h>
#include <signal.h>

#include <map>
#include <memory>
#include <string>

#include "catalog/raStorageInt.h"
#include "support/lockingKernel.h"
#include "support/tempDir.h"

inline HrbLib::CatalogKey KeyOf(uint64_t number) {
    UUID uuid = {};
    // Spread as random identifiers are.
    const uint64_t words[2] = {(number + 1) * 0x9E3779B97F4A7C15, number};
    memcpy(&uuid, words, sizeof uuid);
    return {HrbLib::CatalogKey::kDisk, uuid};
}

inline HrbLib::Proto::StorageData RecordOf(const std::string& path) {
    HrbLib::Proto::StorageData record;
    record.set_version(1);
    record.set_type(HrbLib::Proto::StorageData::kDisk);
    record.set_path(path);
    return record;
}

inline ECode SetPath(HrbLib::RAStorage& storage, const HrbLib::CatalogKey& key,
                     const std::string& path) {
    uint32_t pts = 0;
    return storage.Patch(
        key,
        [&](const HrbLib::Proto::StorageData& before, HrbLib::Proto::StorageData& after) {
            after.CopyFrom(before);
            after.set_path(path);
            return ECode::Success;
        },
        pts);
}

class CatalogTest : public testing::Test {
protected:
    CatalogTest() {
        signal(SIGIO, SIG_IGN);  // that a file was opened which is leased
    }
    ~CatalogTest() override {
        tse::IgnoreError();
    }

    std::unique_ptr<HrbLib::RAStorage> Make(
        std::shared_ptr<HrbLib::FS> fs = std::make_shared<HrbLib::FS>()) {
        return std::make_unique<HrbLib::RAStorage>(std::make_shared<HrbLib::FSObj>(mRoot), nullptr,
                                                   std::move(fs));
    }
    std::unique_ptr<HrbLib::RAStorage> Open() {
        auto storage = Make();
        HrbLib::RAStorage::EInitFeedback feedback;
        const ECode result = storage->Init(feedback);
        EXPECT_EQ(result, ECode::Success) << Reason();
        return storage;
    }
    static std::string Reason() {
        return tse::gErr != nullptr ? tse::gErr->message.str() : "";
    }

    // What the storage knows, by the numbers of the keys from 0 on; "" where there is nothing.
    static std::string PathOf(HrbLib::RAStorage& storage, uint64_t number) {
        HrbLib::Proto::StorageData record;
        const ECode result = storage.Get(KeyOf(number), record);
        EXPECT_TRUE(result == ECode::Success || result == ECode::NotFound) << Reason();
        tse::IgnoreError();
        return record.path();
    }
    static size_t NumListed(HrbLib::RAStorage& storage) {
        std::vector<HrbLib::CatalogKey> keys;
        EXPECT_EQ(storage.List(keys), ECode::Success) << Reason();
        return keys.size();
    }

    TempDir mFolder;
    const std::string mRoot = mFolder / "catalog";
    LockingKernel mKernel;
};
