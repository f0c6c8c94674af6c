// Rank locks, and the tree of the order in which locks were taken.
#include <stdio.h>

#include <memory>
#include <string>
#include <vector>

#include "base/hashTable.h"
#include "platform/log.h"
#include "system/posix.h"
#include "thread/mxUserInt.h"

// Counts who holds rank locks, and separately keeps a tree of named nodes that can be written out
// as a graph. A rank lock has a total and an entry per thread, which rise and fall together; a
// release checks the thread's entry, destruction the total. The tree has one mutex: emptying and
// dumping take it themselves, while whoever adds nodes brackets the calls with
// MXUserLockTreeAcquire and MXUserLockTreeRelease.
struct MXUserRankLock : MXUserLockHeader {
    using MXUserLockHeader::MXUserLockHeader;
    std::atomic<uint32_t> holderCount = 0;
    mutable MXUserHolders holders;
};

namespace {

void DumpRankLock(const MXUserLockHeader* header) {
    const auto* lock = static_cast<const MXUserRankLock*>(header);
    lock->DumpCommon("MXUserDumpRankLock", "Rank lock");
    Warning("\tholderCount %d\n", lock->holderCount.load());
    // This is the count of the thread that dumps, which need not be one that holds the lock.
    Warning("\tmyCount %d\n", lock->holders.Mine().load());
}

}  // namespace

MXUserRankLock* MXUser_CreateRankLock(const char* name, MX_Rank rank) {
    auto* lock = new MXUserRankLock(name, "Rank", __builtin_return_address(0), MXUserKind::rank,
                                    rank, DumpRankLock);
    MXUserAddToList(lock);
    return lock;
}

void MXUser_DestroyRankLock(MXUserRankLock* lock) {
    if (lock == nullptr) {
        return;
    }
    if (lock->holderCount != 0) {
        MXUserDumpAndPanic(lock, "%s: Destroy on an acquired rank lock\n",
                           "MXUser_DestroyRankLock");
    }
    MXUserRemoveFromList(lock);
    delete lock;
}

// Nothing waits here; holding is only counted, and may be nested or shared. If one thread acquires
// twice and another once, the total is 3 and their entries are 2 and 1.
void MXUser_AcquireRankLock(MXUserRankLock* lock) {
    lock->holderCount++;
    lock->holders.Mine()++;
}

void MXUser_ReleaseRankLock(MXUserRankLock* lock) {
    std::atomic<uint32_t>& mine = lock->holders.Mine();
    // The caller's entry decides, not the total. The message says "acquired" when other threads
    // hold the lock and "unacquired" when nobody does.
    if (mine == 0) {
        MXUserDumpAndPanic(lock, "%s: Non-owner release of an %s rank lock\n",
                           "MXUser_ReleaseRankLock",
                           lock->holderCount != 0 ? "acquired" : "unacquired");
    }
    mine--;
    // The total drops last: once it is 0 another thread may destroy the lock, and with it the
    // entry that `mine` refers to.
    lock->holderCount--;
}

struct MXUserLockTreeNode {
    std::string name;
    uint64_t serialNumber;
    MX_Rank rank;
    // Held by pointer, so a node keeps its address when its parent's vector grows.
    std::vector<std::unique_ptr<MXUserLockTreeNode>> children;
};

namespace {

struct Tree {
    MXUserOwnedMutex mutex;
    MXUserLockTreeNode root = {"No locks held", 0xFFFFFFFF, 0, {}};
};

Tree& LockTree() {
    static auto* tree = new Tree;  // never destroyed: threads may outlive static objects
    return *tree;
}

// Holds the tree while it lives.
struct TreeGuard {
    TreeGuard() {
        MXUserLockTreeAcquire();
    }
    ~TreeGuard() {
        MXUserLockTreeRelease();
    }
};

// The table's keys are the lines, each once.
void CollectEdges(const MXUserLockTreeNode& node, HashTable* edges) {
    for (const auto& child : node.children) {
        const std::string edge = '"' + node.name + "\" -> \"" + child->name + '"';
        // HASH_FLAG_COPYKEY matters here, as the string dies at the end of each round. Edges go by
        // name alone, so nodes of the same name become one in the graph.
        HashTable_Insert(edges, edge.c_str(), nullptr);
        CollectEdges(*child, edges);
    }
}

int WriteEdge(const void* edge, void*, void* file) {
    fprintf(static_cast<FILE*>(file), "%s;\n", static_cast<const char*>(edge));
    return 0;
}

}  // namespace

void MXUserLockTreeAcquire(void) {
    LockTree().mutex.Acquire();
}

void MXUserLockTreeRelease(void) {
    LockTree().mutex.Release();
}

// Finds or adds a child; a null parent means the root. Serial number and name must both match, and
// a node that is found keeps its first rank. Adding A with B below it, and B with A below it,
// makes four nodes, whose edges A to B and B to A show up as a cycle in the dump.
MXUserLockTreeNode* MXUserLockTreeAdd(MXUserLockTreeNode* parent, const char* name,
                                      uint64_t serialNumber, MX_Rank rank) {
    auto& children = (parent == nullptr ? &LockTree().root : parent)->children;
    for (const auto& child : children) {
        if (child->serialNumber == serialNumber && child->name == name) {
            return child.get();
        }
    }
    children.emplace_back(new MXUserLockTreeNode{name, serialNumber, rank, {}});
    return children.back().get();
}

void MXUser_EmptyLockTree(void) {
    const TreeGuard guard;
    // Deletes all nodes below the root, so pointers that MXUserLockTreeAdd returned must not be
    // used after this.
    LockTree().root.children.clear();
}

void MXUser_DumpLockTree(const char* path, const char* timeStamp) {
    const TreeGuard guard;
    // The "e" closes the descriptor on exec, so child programs don't inherit it.
    FILE* file = Posix_Fopen(path, "we");
    if (file == nullptr) {
        Warning("%s: failed to create %s\n", "MXUser_DumpLockTree", path);
        return;
    }
    fprintf(file, "// dot language representation of our locking heirarchy\n");
    fprintf(file, "// time stamp: %s\n", timeStamp);
    fprintf(file, "// install the graphviz package to access dot\n");
    fprintf(file, "// or look at it with an interactive viewer such as xdot\n\n");
    fprintf(file, "digraph locks {\n");
    HashTable* edges = HashTable_Alloc(1024, HASH_STRING_KEY | HASH_FLAG_COPYKEY, nullptr);
    CollectEdges(LockTree().root, edges);
    HashTable_ForEach(edges, WriteEdge, file);
    HashTable_Free(edges);
    fprintf(file, "}\n");
    fclose(file);
}

bool MXUser_IsLockingTreeAvailable(void) {
    return false;
}

void MXUser_LockingTreeCollection(void) {}
