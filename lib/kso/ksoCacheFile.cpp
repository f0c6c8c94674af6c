// Opening a sys-info cache file: finds the records of all nodes and checks them.
#include <errno.h>
#include <fcntl.h>
#include <stdio.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdarg>
#include <cstdlib>
#include <cstring>

#include "base/byteReader.h"
#include "base/owned.h"
#include "base/str.h"
#include "kso/ksoCacheInt.h"
#include "system/err.h"
#include "system/posix.h"

const void* mmapOffset;
size_t mmapLength;
// Also marks the end of the area that offsets may point into, so KsoCacheBytes can't be used
// before FindMainHeader has set it.
const KsoCacheMainHeader* mainCacheHeader;
uint8_t initialized;
KsoCacheModule* cacheModuleList;
// Stays 0 while a file is being opened, so only messages of level 0 appear until KsoCache_Init has
// succeeded.
int32_t ksoCacheLogLevel;

namespace {

constexpr const char* initName = "KsoCache_Init";

// Must be called right after the failed call, before a message or another system call can change
// errno.
MLB_ReturnStatus StatusOfErrno() {
    return mlbGenericStatus + static_cast<uint32_t>(errno);
}

MLB_ReturnStatus MapFile(const char* path) {
    const int descriptor = Posix_Open(path, O_RDONLY | O_CLOEXEC);
    if (descriptor == -1) {
        const MLB_ReturnStatus status = StatusOfErrno();
        KsoCacheReport(0, initName, "Failed to open(%s): %s", path, Err_ErrString());
        return status;
    }
    MLB_ReturnStatus status = MLB_OK;
    struct stat facts;
    if (fstat(descriptor, &facts) != 0) {
        status = StatusOfErrno();
        KsoCacheReport(0, initName, "Failed to fstat(%s): %s", path, Err_ErrString());
    } else {
        // An empty file fails here, since mmap refuses a length of 0.
        const auto length = static_cast<size_t>(facts.st_size);
        void* mapping = mmap(nullptr, length, PROT_READ, MAP_PRIVATE, descriptor, 0);
        if (mapping == MAP_FAILED) {
            status = StatusOfErrno();
            KsoCacheReport(0, initName, "Failed to mmap(%s, %lu bytes): %s", path, length,
                           Err_ErrString());
        } else {
            // Set only after success, because Release takes a non-NULL address as a mapping to
            // undo.
            mmapOffset = mapping;
            mmapLength = length;
        }
    }
    // The mapping outlives the descriptor, so it can be closed on every path.
    close(descriptor);
    return status;
}

// The chunks fill the file up to the main header. Each begins with its length and a flag on the
// last.
MLB_ReturnStatus FindMainHeader() {
    const char* file = static_cast<const char*>(mmapOffset);
    // Example with 214 bytes: the first word 40 is a chunk of 20 bytes with more to come, which
    // leaves 194. The next word 257 is a chunk of 128 bytes and the last one. The 66 bytes that
    // remain are the main header.
    size_t left = mmapLength;
    uint32_t length = 0;
    for (bool isLast = false; !isLast;) {
        left -= length;
        uint32_t word = 0;
        // With fewer than 4 bytes left the word stays 0, and the length test below reports the
        // file as truncated.
        if (left >= sizeof word) {
            memcpy(&word, file + mmapLength - left, sizeof word);
        }
        length = word >> 1;
        isLast = (word & 1) != 0;
        // A chunk includes its own length word, so less than 4 is impossible. This also makes each
        // round move on, and the comparison with `left` keeps the subtraction of the next round
        // from wrapping.
        if (length < sizeof word || (!isLast && length > left)) {
            KsoCacheReport(0, initName, "KSO cache file got truncated-1");
            return MLB_FAILURE;
        }
    }
    if (length > left || left - length != sizeof(KsoCacheMainHeader)) {
        KsoCacheReport(0, initName, "KSO cache file got truncated-2");
        return MLB_FAILURE;
    }
    mainCacheHeader = reinterpret_cast<const KsoCacheMainHeader*>(file + mmapLength) - 1;
    return MLB_OK;
}

// Whether the file has room for so many records.
template <typename Record>
bool CanHold(uint32_t count) {
    // A rough upper limit for counts from the file: 1000 bytes have room for 19 module headers of
    // 52 bytes at most, so a count of 20 is refused.
    return count <= mmapLength / sizeof(Record);
}

// Stores each node at its place; every later use of a node relies on these checks.
MLB_ReturnStatus ReadNodes(const KsoCacheModule& module) {
    uint32_t offset = module.header->firstNode;
    for (uint32_t i = 0; i < module.header->nodes; i++) {
        const auto* node = KsoCacheRecord<KsoCacheNode>(offset);
        // The id becomes an index into arrays of indexSize entries. The two counts are limited
        // here because FindCall later walks that many records.
        if (node == nullptr || node->effectiveId >= module.header->indexSize ||
            !CanHold<KsoCacheList>(node->lists) || !CanHold<KsoCacheGet>(node->gets)) {
            return MLB_FAILURE;
        }
        const auto* info = KsoCacheRecord<KSO_NodeInfo>(node->info);
        // Offset 0 is allowed and means that the node has no description; any other offset must
        // lead to a whole record.
        if (info == nullptr && node->info != 0) {
            return MLB_FAILURE;
        }
        // If two records have the same id, the later one replaces the earlier.
        module.nodes[node->effectiveId] = node;
        module.infos[node->effectiveId] = info;
        offset = node->next;
    }
    return MLB_OK;
}

MLB_ReturnStatus ReadModules() {
    // Of all modules together, to keep a damaged file from taking up all memory.
    uint32_t nodesLeft = 0x100000;
    const int32_t count = mainCacheHeader->modules;
    if (count < 0 || !CanHold<KsoCacheModuleHeader>(static_cast<uint32_t>(count))) {
        return MLB_FAILURE;
    }
    uint32_t offset = mainCacheHeader->firstModule;
    for (int32_t i = 0; i < count; i++) {
        const auto* header = KsoCacheRecord<KsoCacheModuleHeader>(offset);
        // The budget of 0x100000 entries is shared by all modules. With two arrays of 8-byte
        // pointers they take 16 MiB at most.
        if (header == nullptr || header->indexSize > nodesLeft ||
            header->nodes > header->indexSize) {
            return MLB_FAILURE;
        }
        nodesLeft -= header->indexSize;
        auto* module = static_cast<KsoCacheModule*>(calloc(1, sizeof(KsoCacheModule)));
        if (module == nullptr) {
            KsoCacheReport(0, initName, "Failed to malloc space for the cache list");
            return MLB_NO_MEMORY;
        }
        module->header = header;
        // Linked in before its arrays exist, so that Release finds and frees a half-built module
        // when a later step fails. The members are still NULL from calloc, which free accepts.
        module->next = cacheModuleList;
        cacheModuleList = module;
        module->nodes = static_cast<const KsoCacheNode**>(calloc(header->indexSize, sizeof(void*)));
        module->infos = static_cast<const KSO_NodeInfo**>(calloc(header->indexSize, sizeof(void*)));
        if (module->nodes == nullptr || module->infos == nullptr) {
            KsoCacheReport(0, initName,
                           "Malloc failed for %s, index: %d, numNodes: %d, moduleID: %d",
                           module->nodes == nullptr ? "nodelist" : "nodeInfolist", i,
                           static_cast<int32_t>(header->nodes), header->id);
            return MLB_NO_MEMORY;
        }
        const MLB_ReturnStatus status = ReadNodes(*module);
        if (status != MLB_OK) {
            return status;
        }
        offset = header->next;
    }
    return MLB_OK;
}

// Also runs after a failed start, so it must cope with any part of the state not being set up.
void Release() {
    while (cacheModuleList != nullptr) {
        KsoCacheModule* module = cacheModuleList;
        cacheModuleList = module->next;
        free(module->nodes);
        free(module->infos);
        free(module);
    }
    // A failure is only reported. The address is forgotten below in any case, so a new file can be
    // opened.
    if (mmapOffset != nullptr && munmap(const_cast<void*>(mmapOffset), mmapLength) != 0) {
        KsoCacheReport(0, "KsoCache_Cleanup", "Couldn't unmap cache file: %s", Err_ErrString());
    }
    mmapOffset = nullptr;
    mmapLength = 0;
    mainCacheHeader = nullptr;
    ksoCacheLogLevel = 0;
    initialized = false;
}

}  // namespace

// Returns NULL unless all `size` bytes lie before the main header; in a file of 1000 bytes that is
// the first 934. Offset 0 stands for "no record", and none can begin there, as the length word of
// the first chunk does.
const void* KsoCacheBytes(uint64_t offset, uint64_t size) {
    const char* file = static_cast<const char*>(mmapOffset);
    const auto end = static_cast<uint64_t>(reinterpret_cast<const char*>(mainCacheHeader) - file);
    return offset != 0 && LiesWithin(offset, size, end) ? file + offset : nullptr;
}

void KsoCacheReport(int32_t level, const char* function, const char* format, ...) {
    // Level 0 appears at the default log level of 0, level 1 only from log level 1 on.
    if (level > ksoCacheLogLevel) {
        return;
    }
    va_list arguments;
    va_start(arguments, format);
    const Owned<char> text(Str_SafeVasprintf(nullptr, format, arguments));
    va_end(arguments);
    fprintf(stderr, "%s():%s\n", function, text.get());
    // NULL flushes all output streams of the process, not just standard error.
    fflush(nullptr);
}

MLB_ReturnStatus KsoCache_Init(const char* path, int32_t logLevel) {
    if (initialized) {
        KsoCacheReport(0, initName,
                       "Already initialized.  Call KsoCache_Cleanup before calling KsoCache_Init "
                       "again.");
        return MLB_EXISTS;
    }
    MLB_ReturnStatus status = MapFile(path);
    if (status == MLB_OK) {
        status = FindMainHeader();
    }
    if (status == MLB_OK) {
        status = ReadModules();
    }
    // Undoes whatever the failed step left behind, so that another file can be tried without a
    // call of KsoCache_Cleanup.
    if (status != MLB_OK) {
        Release();
        return status;
    }
    ksoCacheLogLevel = logLevel;
    // Set last, after all records have been checked, because FindNode and KsoCache_CheckSig take
    // it as leave to use the rest of the state.
    initialized = true;
    return MLB_OK;
}

MLB_ReturnStatus KsoCache_Cleanup() {
    // Without an open file there is nothing to do, and a repeated call succeeds too.
    if (initialized) {
        Release();
    }
    return MLB_OK;
}
