// Writes sys-info cache files for tests.
#pragma once

#include <algorithm>
#include <cstring>
#include <string>
#include <variant>
#include <vector>

#include "kso/kso.h"
#include "kso/ksoCacheInt.h"

using Key = std::variant<int, std::string>;
using Keys = std::vector<Key>;

// What is linked to something else is written after it.
class KsoRecording {
public:
    // Copies the record byte by byte as it lies in memory, so it must be a plain struct whose
    // links are offsets, not pointers.
    template <typename Record>
    uint32_t add(const Record& record) {
        return addBytes({reinterpret_cast<const char*>(&record), sizeof record});
    }
    // Returns where the bytes begin, counted from the start of the file. Nothing is padded, so a
    // record may lie at any offset.
    uint32_t addBytes(const std::string& bytes) {
        const size_t offset = mData.size();
        mData += bytes;
        return static_cast<uint32_t>(offset);
    }
    uint32_t addText(const std::string& text) {
        return addBytes(text + '\0');
    }

    // The text is written before the parameter that points to it. Its length counts the final
    // zero: "abc" gives 4. A negative number is sign-extended to 64 bits.
    uint32_t addParam(const Key& key) {
        if (const int* number = std::get_if<int>(&key)) {
            return add(KSO_Param{.value = static_cast<uint64_t>(*number), .type = KSO_PARAM_INT});
        }
        const auto& text = std::get<std::string>(key);
        return add(KSO_Param{.offset = addText(text),
                             .length = static_cast<uint32_t>(text.size() + 1),
                             .type = KSO_PARAM_STRING});
    }
    // Each argument links to the one before it, so the returned offset is that of the last and the
    // chain runs backwards. No keys give 0.
    uint32_t addArguments(const Keys& keys) {
        uint32_t last = 0;
        for (const Key& key : keys) {
            last = add(KsoCacheArgument{last, addParam(key)});
        }
        return last;
    }

    // The parts in braces are evaluated from left to right, so arguments and data are in the file
    // before the record. `next` is the offset of a get that was added earlier.
    uint32_t addGet(const Keys& arguments, uint32_t status, const std::string& data,
                    uint32_t next = 0) {
        return add(KsoCacheGet{addArguments(arguments), status, addBytes(data), next});
    }
    uint32_t addList(const Keys& arguments, const Keys& instances) {
        uint32_t first = 0;
        // Goes backwards because an instance can link only to what is already written. For {1, 2},
        // the 2 is written first with link 0, then the 1 with the offset of the 2, so reading
        // starts at 1.
        for (auto key = instances.rbegin(); key != instances.rend(); ++key) {
            first = add(KsoCacheInstance{0, addParam(*key), first});
        }
        return add(KsoCacheList{addArguments(arguments), MLB_OK, first,
                                static_cast<uint32_t>(instances.size()), 0});
    }

    // The nodes of the next module, linked as they come.
    void addNode(KsoCacheNode node) {
        // The new node goes in front, so the chain holds the nodes in reverse order of their
        // adding.
        node.next = mFirstNode;
        mFirstNode = add(node);
        mNodes++;
        // One more than the highest id so far: ids 0, 5 and 2 give 6.
        mIndexSize = std::max(mIndexSize, node.effectiveId + 1);
    }
    // Takes over all nodes added since the previous module, so it must come after its own nodes.
    // The counters then start again for the next one.
    void addModule(int32_t id, const char* name) {
        KsoCacheModuleHeader header = {.id = id,
                                       .name = {},
                                       .nodes = mNodes,
                                       .indexSize = mIndexSize,
                                       .firstNode = mFirstNode,
                                       .next = mFirstModule};
        strcpy(header.name, name);
        mFirstModule = add(header);
        mModules++;
        mNodes = mIndexSize = mFirstNode = 0;
    }

    std::string finish() {
        // The size at this point is the offset at which the main header is about to be added. It
        // is stored shifted by one with the lowest bit set: 100 bytes give 201.
        const auto word = static_cast<uint32_t>(mData.size() << 1 | 1);
        memcpy(mData.data(), &word, sizeof word);
        KsoCacheMainHeader header = {.modules = mModules, .firstModule = mFirstModule};
        strcpy(header.stamp, "Jan 02 2020 03:04:05");
        strcpy(header.digest, KSO_DefsMD5Sum);
        add(header);
        return mData;
    }

private:
    // Room for the word that finish() fills in. It also keeps every record away from offset 0,
    // which stands for the end of a chain.
    std::string mData = std::string(4, '\0');
    int32_t mModules = 0;
    uint32_t mFirstModule = 0;
    uint32_t mFirstNode = 0;
    uint32_t mNodes = 0;
    uint32_t mIndexSize = 0;
};
