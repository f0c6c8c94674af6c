// The state of the object layer, shared by its files.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "base/poolCtx.h"
#include "io/fileIO.h"
#include "object/objBackEnd.h"

struct MXUserExclLock;
struct RbtTree;

// Lies behind the back end's object. The first field is the back end's to fill in.
struct ObjLibHandleRecord {
    ObjLibObject* object;
    uint32_t openFlags;
    std::atomic<uint32_t> inUse;  // calls and requests that are under way
    uint32_t openCount;           // under the lock
    PoolCtx wrappers;
};

// What a request's completion needs: whom to tell, and which handle it kept in use.
struct ObjLibCompletionWrapper {
    ObjCompletionFn completion;
    ObjLibHandleRecord* record;  // NULL for a request that named its object by id
    void* clientData;
};

struct ObjLibBERecord {
    std::atomic<const ObjLibBE*> backEnd = nullptr;  // stored when all the rest is
    PluginLdrPlugin* plugin = nullptr;
    std::vector<std::string> capabilities;  // both in order, without regard to case
    std::vector<std::string> classes;
    uint32_t errorType = 0;
};

// Back ends and classes are only ever added, under `lock`, and read without it: their places are
// fixed, and the numbers grow when what they count is there. The lock also guards the handles and
// their open counts.
struct ObjLibState {
    std::array<ObjLibBERecord, UINT8_MAX> backEnds;  // by type
    std::atomic<uint32_t> numTypes = 0;
    std::array<std::string, UINT8_MAX> classes;  // by ObjClass
    std::atomic<uint32_t> numClasses = 0;
    uint32_t nextErrorType = OBJLIB_FIRST_DYNAMIC;
    MXUserExclLock* lock;
    RbtTree* handles;
    uint32_t lastHandle = 0;
};

// NULL while the layer isn't initialised.
ObjLibState* ObjLibGetState();

// Registers the back ends of all plug-ins.
void ObjLibPlugins_Load();

// The back end of a type, id or object; NULL when none is registered.
const ObjLibBEInterface* ObjLibInterfaceOfID(const char* objectID);
ObjType ObjLibTypeOfID(const char* objectID);
ObjType ObjLibTypeOfObject(const ObjLibObject* object);

ObjLibError ObjLibFromErrno(int error);
// Of a failure without a result of its own, the errno that it left.
ObjLibError ObjLibFromFileIO(FileIOResult result);

// Frees a handle's record together with its object.
ObjLibError ObjLibCloseObject(ObjLibHandleRecord* record);
void ObjLibCloseAll(ObjLibState* state);

// Keeps a handle in use while it lives.
class ObjLibUse {
public:
    explicit ObjLibUse(ObjHandle handle);
    ~ObjLibUse() {
        Release();
    }
    ObjLibUse(const ObjLibUse&) = delete;
    ObjLibUse& operator=(const ObjLibUse&) = delete;

    // OBJLIB_SUCCESS when there is such a handle.
    ObjLibError error() const {
        return mError;
    }
    ObjLibObject* object() const {
        return mRecord->object;
    }
    const ObjLibBEInterface* interface() const {
        return mRecord->object->backEnd->interface;
    }
    ObjLibHandleRecord* record() const {
        return mRecord;
    }
    // Leaves the handle in use, for a request whose completion will release it.
    void Keep() {
        mRecord = nullptr;
    }
    void Release() {
        if (mRecord != nullptr) {
            mRecord->inUse--;
            mRecord = nullptr;
        }
    }

private:
    ObjLibHandleRecord* mRecord = nullptr;
    ObjLibError mError;
};

// Calls one operation of a handle's back end.
template <typename Slot, typename... Arguments>
ObjLibError ObjLibCall(ObjHandle handle, Slot ObjLibBEInterface::*slot, Arguments... arguments) {
    const ObjLibUse use(handle);
    if (use.error() != OBJLIB_SUCCESS) {
        return use.error();
    }
    const Slot operation = use.interface()->*slot;
    return operation == nullptr ? OBJLIB_UNSUPPORTED : operation(use.object(), arguments...);
}

// Calls one operation of the back end of an id; `objectID` decides which, and isn't passed on.
template <typename Slot, typename... Arguments>
ObjLibError ObjLibCallByID(const char* objectID, Slot ObjLibBEInterface::*slot,
                           Arguments... arguments) {
    if (ObjLibGetState() == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    if (objectID == nullptr) {
        return OBJLIB_INVALID;
    }
    const ObjLibBEInterface* interface = ObjLibInterfaceOfID(objectID);
    const Slot operation = interface == nullptr ? nullptr : interface->*slot;
    return operation == nullptr ? OBJLIB_UNSUPPORTED : operation(arguments...);
}

// Delivers an early result through a completion when there is one.
ObjLibError ObjLibAnswer(ObjLibError error, uint32_t token, ObjCompletionFn completion,
                         void* clientData);

// The object layer's own completion; its client data is a wrapper.
void ObjLibRequestDone(void* clientData, uint32_t token, uint64_t bytes, ObjLibError error);
