// The host with its datastores on the hypervisor, where a filter encrypts disks.
#pragma once

#include "base/owned.h"
#include "filter/filtLibInt.h"
#include "firstClassDisks.h"
#include "support/filterModule.h"
#include "support/garnVolumes.h"
#include "support/testFilters.h"

// Replaces the host of a fixture by a simulated hypervisor with two volumes and a filter for
// encryption. The fixture's SetUp calls StartHost, and the rest of it runs unchanged, so the same
// helpers and tests serve both hosts.
template <typename Test>
class OnHypervisor : public Test {
protected:
    void StartHost() override {
        // The volumes and the module take a pointer to the kernel, so it has to be made first.
        mKernel = std::make_unique<SimulatedKernel>();
        mVolumes = std::make_unique<GarnVolumes>(mKernel.get());
        mModule = std::make_unique<FilterModule>(mKernel.get());
        mFilters = std::make_unique<TestFilters>();
        for (const char* path : {volume, otherVolume}) {
            mKernel->AddVolume(fs::path(path).filename(), "GARN");
        }
        TestFilters::KnowPolicies();
    }
    static std::string EncryptionPolicy() {
        // The text is copied into the string before Owned releases it.
        return Owned<char>(FiltLibCreatePolicyForFilter("encryption-29", nullptr)).get();
    }

    // Declared first, so that it is destroyed last, after the members that point to it.
    std::unique_ptr<SimulatedKernel> mKernel;
    std::unique_ptr<GarnVolumes> mVolumes;
    std::unique_ptr<FilterModule> mModule;
    std::unique_ptr<TestFilters> mFilters;
};
