// Disks on a volume of the simulated hypervisor, for tests.
#pragma once

#include <memory>
#include <string>

#include "support/diskFixture.h"
#include "support/garnVolumes.h"

class GarnDiskTest : public DiskTest {
protected:
    // Skips where the volume can't be had: one that goes on from here looks at IsSkipped().
    void SetUp() override {
        if (!SimulatedKernel::Available()) {
            GTEST_SKIP() << "a folder at /garn needs the right to mount";
        }
        kernel = std::make_unique<SimulatedKernel>();
        volumes = std::make_unique<GarnVolumes>(kernel.get());
        volume = kernel->AddVolume("datastore", "GARN");
    }

    std::unique_ptr<SimulatedKernel> kernel;
    std::unique_ptr<GarnVolumes> volumes;
    std::string volume;
};
