// Providers in requests.
#pragma once

#include <deque>
#include <vector>

#include "plox/ploxLibIpcInt.h"
#include "plox/ploxLibProviders.h"

// Messages that point to the caller's records and must not outlive them.
class PloxLibConvertVPInfo {
public:
    PloxLibConvertVPInfo(const PloxLibVPInfo* providers, uint32_t count);
    PloxLibConvertVPInfo(const PloxLibConvertVPInfo&) = delete;
    PloxLibConvertVPInfo& operator=(const PloxLibConvertVPInfo&) = delete;

    size_t count() const {
        return mEntries.size();
    }
    Ploxd__Proto__VendorProviderInfo** entries() {
        return mEntries.data();
    }

private:
    // Whose members stay where they are.
    std::deque<Ploxd__Proto__VendorProviderInfo> mInfos;
    std::deque<Ploxd__Proto__VirtualHostConfiguration> mHosts;
    std::deque<Ploxd__Proto__RelatedStorageArray> mArrays;
    std::deque<std::vector<Ploxd__Proto__RelatedStorageArray*>> mArrayLists;
    std::vector<Ploxd__Proto__VendorProviderInfo*> mEntries;
};
