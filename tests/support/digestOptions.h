// The hypervisor kernel's options for digests, as a recorded kernel tells them.
#pragma once

#include <cstring>
#include <string>

#include "base/verify.h"
#include "support/ksoRecording.h"
#include "support/tempDir.h"

// Writes a cache file with three recorded kernel options into its own folder and makes the library
// use it while the object lives. The destructor ends the cache while the folder still exists,
// since members are destroyed after its body.
class DigestOptions {
public:
    explicit DigestOptions(uint64_t algorithm = 1, uint64_t collision = 0,
                           uint64_t blockPages = 1) {
        KsoRecording file;
        const std::pair<const char*, uint64_t> options[] = {
            {"AlgoType", algorithm}, {"CollisionEnabled", collision}, {"BlockSize", blockPages}};
        constexpr uint32_t length = 549;
        uint32_t first = 0;
        for (const auto& [name, value] : options) {
            std::string record(length, '\0');
            memcpy(&record[24], &value, sizeof value);
            // Each call gets the result of the one before, and the node gets the last, so the gets
            // are chained from BlockSize back to AlgoType.
            first = file.addGet({"Digest", name}, MLB_OK, record, first);
        }
        file.addNode({.effectiveId = KSO_NODE_config_intOpts,
                      .signature = ksoNodesLookupTab[KSO_NODE_config_intOpts].signature,
                      .firstGet = first,
                      .gets = 3,
                      .getLength = length});
        file.addModule(0, "kernel");
        WriteFile(folder / "cache", file.finish());
        VERIFY(KSO_UseCache((folder / "cache").c_str(), -1) == MLB_OK);
    }
    ~DigestOptions() {
        KSO_CacheCleanup();
    }
    DigestOptions(const DigestOptions&) = delete;
    DigestOptions& operator=(const DigestOptions&) = delete;

private:
    const TempDir folder;
};
