// What a chain tells about its links, and the disk database that they have together.
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "disk/databaseKeysInt.h"
#include "disk/diskChainInt.h"

namespace {

bool MayWrite(const DiskChain* chain, const char* key, bool wholeChain) {
    return !wholeChain || chain->complete || (DatabaseKeyOf(key).rules & DBKEY_SET_PARTIAL) != 0;
}

}  // namespace

DiskLibError DiskChainGetInfo(DiskChain* chain, ChainInfo** result) {
    std::vector<DiskLinkInfo*> links;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        DiskLinkInfo* info = nullptr;
        const DiskLibError error = DiskLinkGetInfo(link, &info);
        if (!DiskLibOk(error)) {
            DISKCHAIN_LOG(logError, "failed to get info: %s", DiskLib_Err2String(error));
            for (DiskLinkInfo* done : links) {
                DiskLinkFreeInfo(done);
            }
            return error;
        }
        links.push_back(info);
    }
    *result = new ChainInfo{std::move(links), chain->complete, chain->openReserved};
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainSetInfo(DiskChain* chain, const ChainInfo* info) {
    size_t next = 0;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        if (next == info->links.size()) {
            return DISKLIB_INVAL;
        }
        const DiskLibError error = DiskLinkSetInfo(link, info->links[next++]);
        if (!DiskLibOk(error)) {
            return error;
        }
    }
    chain->capacity = info->links.front()->capacity;
    chain->complete = info->links.back()->parentCID == DISKLIB_NO_PARENT;
    return DISKLIB_SUCCESS;
}

void DiskChainFreeInfo(ChainInfo* info) {
    if (info == nullptr) {
        return;
    }
    for (DiskLinkInfo* link : info->links) {
        DiskLinkFreeInfo(link);
    }
    delete info;
}

DiskLibError DiskChainUpdateCIDOrParentCID(DiskLink* link, bool parent, uint32_t value) {
    DiskLinkInfo* info = nullptr;
    DiskLibError error = DiskLinkGetInfo(link, &info);
    if (!DiskLibOk(error)) {
        return error;
    }
    (parent ? info->parentCID : info->cid) = value;
    DISKCHAIN_LOG(logDetail + 1, "Updated %s of %s to 0x%x.", parent ? "parentCID" : "CID",
                  info->fileName, value);
    error = DiskLinkSetInfo(link, info);
    DiskLinkFreeInfo(info);
    return error;
}

DiskLibError DiskChainUpdateContentID(DiskChain* chain, uint32_t contentID) {
    return DiskLinkUpdateContentID(chain->links, contentID);
}

DiskLibError DiskChainDBGet(DiskChain* chain, const char* key, bool wholeChain, char** value) {
    const uint32_t rules = DatabaseKeyOf(key).rules;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        char* found = nullptr;
        const DiskLibError error = DiskLinkDDBGet(link, key, &found);
        if (!DiskLibOk(error) || found != nullptr || (rules & DBKEY_PER_LINK) != 0) {
            *value = found;
            return error;
        }
    }
    if (wholeChain && !chain->complete && (rules & DBKEY_MAY_MISS) == 0) {
        DISKCHAIN_LOG(logError, "Cannot apply %s to partial chain.", key);
        return DISKLIB_PARTIALCHAIN;
    }
    *value = nullptr;
    return DISKLIB_SUCCESS;
}

DiskLibError DiskChainDBSet(DiskChain* chain, const char* key, const char* value, bool wholeChain,
                            bool defer) {
    if (!MayWrite(chain, key, wholeChain)) {
        DISKCHAIN_LOG(logError, "cannot apply to partial chain");
        return DISKLIB_PARTIALCHAIN;
    }
    return DiskLinkDDBSet(chain->links, key, value, defer);
}

DiskLibError DiskChainDBRemove(DiskChain* chain, const char* key, bool defer) {
    return DiskLinkDDBRemove(chain->links, key, defer);
}

char** DiskChainDBEnum(DiskChain* chain, bool skipPerLinkKeys) {
    std::vector<char*> result;
    bool any = false;
    for (DiskLink* link = chain->links; link != nullptr; link = link->parent) {
        char** keys = DiskLinkDDBEnum(link);
        for (char** next = keys; next != nullptr && *next != nullptr; next++) {
            any = true;
            if (link != chain->links && skipPerLinkKeys &&
                (DatabaseKeyOf(*next).rules & DBKEY_PER_LINK) != 0) {
                free(*next);
            } else {
                result.push_back(*next);
            }
        }
        free(keys);
    }
    if (!any) {
        return nullptr;
    }
    auto** list = static_cast<char**>(UtilSafeCalloc0(result.size() + 1, sizeof(char*)));
    std::copy(result.begin(), result.end(), list);
    return list;
}

DiskLibError DiskChainDBEntriesSet(DiskChain* chain, const DiskLibDBEntry* entries, uint32_t count,
                                   bool wholeChain) {
    for (uint32_t i = 0; i < count; i++) {
        if (!MayWrite(chain, entries[i].key, wholeChain)) {
            DISKCHAIN_LOG(logError, "cannot apply to partial chain");
            return DISKLIB_PARTIALCHAIN;
        }
    }
    return DiskLinkDDBEntriesSet(chain->links, entries, count);
}

DiskLibError DiskChainDBEntriesRemove(DiskChain* chain, const char* const* keys, uint32_t count) {
    return DiskLinkDDBEntriesRemove(chain->links, keys, count);
}
