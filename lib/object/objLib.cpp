// Start and end of the object layer, the registry of back ends, object classes and error texts.
#include "object/objLib.h"

#include <errno.h>
#include <stdlib.h>
#include <string.h>
#include <strings.h>

#include <algorithm>

#include "base/util.h"
#include "io/aioMgr.h"
#include "io/fileIO.h"
#include "object/objBackEndsInt.h"
#include "object/objLibInt.h"
#include "system/err.h"
#include "system/msgId.h"
#include "system/pluginLdr.h"
#include "thread/mxUser.h"
#include "thread/rbtInt32.h"

namespace {

// Keeps one process-wide table of back ends, indexed by type id, together with the class names and
// error types that they bring. The first ObjLib_Init builds the table, registers the built-in back
// ends, loads plugins and only then starts the back ends; the last ObjLib_Exit undoes this. Start
// and end are serialized by the init lock, and registration by the lock inside the state. Lookups
// take neither: they read installedState and give a failure value when it is null, so registration
// has to publish a record only once it is complete.
constexpr const char* builtInClasses[] = {"Invalid", "vdisk",      "snapshot", "vmnamespace",
                                          "vmswap",  "generic",    "vmem",     "digest",
                                          "sidecar", "qebpersist", "coredump", "consistencygroup",
                                          "vdfs",    "zdom_meta",  "zdom_cap", "dedup"};

std::atomic<MXUserExclLock*> initLockStorage;
uint32_t initCount;  // under the init lock
// Null outside the time between start and end, which is how lookups recognize an uninitialized
// layer. It is set before initCount becomes 1, because registration during ObjLib_Init already
// needs it.
std::atomic<ObjLibState*> installedState;
// Successful ObjLib_Init calls of this thread that it has not yet matched with ObjLib_Exit. It
// decides when the back ends' ThreadExit runs, while initCount decides when the whole layer ends.
thread_local uint32_t threadInits;

MXUserExclLock* InitLock() {
    // The lock is made on first use, since ObjLib_Init needs it before there is a state that could
    // hold it. FreeState leaves it alone, so the layer can be started again.
    return MXUser_CreateSingletonExclLockInt(&initLockStorage, "objLibInitLock", 0xF0005085);
}

// Sorted and Contains must share this order: a binary search with another comparison than the
// sort's could miss names that are present.
bool LessIgnoringCase(const std::string& a, const std::string& b) {
    return strcasecmp(a.c_str(), b.c_str()) < 0;
}

// The input array ends with a null pointer. A null array gives an empty list, which
// ObjLib_ObjClassValidForBackend takes as no restriction on classes.
std::vector<std::string> Sorted(const char* const* names) {
    std::vector<std::string> sorted;
    for (; names != nullptr && *names != nullptr; names++) {
        sorted.emplace_back(*names);
    }
    std::sort(sorted.begin(), sorted.end(), LessIgnoringCase);
    return sorted;
}

bool Contains(const std::vector<std::string>& sorted, const char* name) {
    return std::binary_search(sorted.begin(), sorted.end(), std::string(name), LessIgnoringCase);
}

// Ids from 1 to numTypes - 1 give a record, but its backEnd may still be null: if only types 1 and
// 8 were registered, numTypes is 9 and 2 to 7 are empty slots. Callers have to test backEnd
// themselves. OBJ_TYPE_NONE is the largest 32-bit value and so fails the upper bound.
const ObjLibBERecord* RecordOf(ObjType type) {
    const ObjLibState* state = installedState;
    return state != nullptr && type > 0 && type < state->numTypes ? &state->backEnds[type]
                                                                  : nullptr;
}

// The error type that belongs to an id for good, or OBJLIB_UNKNOWN.
uint32_t ObjLibErrorTypeForInboxBE(ObjType type) {
    switch (type) {
        case OBJ_TYPE_PLOX:
            return OBJLIB_PLOX;
        case OBJ_TYPE_BREL:
            return OBJLIB_BREL;
        case OBJ_TYPE_ENCFILE:
            return OBJLIB_ENCFILE;
        case OBJ_TYPE_RERO:
            return OBJLIB_RERO;
        case OBJ_TYPE_ENCOBJ:
            return OBJLIB_ENCOBJ;
        // Register takes this answer as a request for the next free error type, so it must not
        // become the lasting type of a back end.
        default:
            return OBJLIB_UNKNOWN;
    }
}

template <typename Slot>
Slot Operation(const ObjLibBERecord& record, Slot ObjLibBEInterface::*slot) {
    return record.backEnd == nullptr ? nullptr : record.backEnd.load()->interface->*slot;
}

// Ends the back ends of ids below `end`, highest first.
void ExitBackEnds(ObjLibState* state, size_t end) {
    while (end-- > 0) {
        if (const auto Exit = Operation(state->backEnds[end], &ObjLibBEInterface::Exit)) {
            Exit();
        }
    }
}

// Starts the back ends in ascending order of id. When one fails, only those before it are ended:
// if type 5 fails, Exit runs for 4 down to 0 and not for 5 itself.
bool InitBackEnds(ObjLibState* state) {
    for (size_t type = 0; type < state->numTypes; type++) {
        const auto Init = Operation(state->backEnds[type], &ObjLibBEInterface::Init);
        if (Init != nullptr && !Init()) {
            ExitBackEnds(state, type);
            return false;
        }
    }
    return true;
}

void LeaveThread(const ObjLibState* state) {
    // A thread may end what another one started.
    if (threadInits == 0 || --threadInits > 0) {
        return;
    }
    for (ObjType type = 0; type < state->numTypes; type++) {
        const ObjLibBERecord& record = state->backEnds[type];
        if (const auto ThreadExit = Operation(record, &ObjLibBEInterface::ThreadExit)) {
            ThreadExit();
        }
    }
}

// Back ends must have ended before this, because unloading a plugin takes away the code that their
// Exit and ThreadExit point to. The final cleanup pairs with the AIOMgr_Init of ObjLib_Init, so
// failed starts come through here too.
void FreeState(ObjLibState* state) {
    for (ObjType type = 0; type < state->numTypes; type++) {
        PluginLdr_Unload(state->backEnds[type].plugin);
    }
    installedState = nullptr;
    RbtInt32_FreeTree(state->handles);
    MXUser_DestroyExclLock(state->lock);
    delete state;
    AIOMgr_Cleanup();
}

}  // namespace

ObjLibState* ObjLibGetState() {
    return installedState.load(std::memory_order_acquire);
}

ObjLibError ObjLibFromErrno(int error) {
    return ObjLib_MakeError(OBJLIB_ERRNO, static_cast<uint64_t>(error));
}

// For FILEIO_ERROR the cause is read from errno, so call this before anything else can change it.
// Results without a case of their own keep their FileIO code, which ObjLib_Err2MsgString later
// hands to FileIO_MsgError.
ObjLibError ObjLibFromFileIO(FileIOResult result) {
    switch (result) {
        case FILEIO_SUCCESS:
            return OBJLIB_SUCCESS;
        case FILEIO_ERROR:
            // An errno of 0 would make an error whose code says that nothing went wrong, so EIO
            // stands in for it.
            return ObjLibFromErrno(errno == 0 ? EIO : errno);
        case FILEIO_END_OF_FILE:
            return OBJLIB_READ_EOF;
        default:
            return ObjLib_MakeError(OBJLIB_FILEIO, result);
    }
}

bool ObjLib_Init(void) {
    // Held to the end of the function, so a second thread that starts the layer waits until the
    // first has finished or failed and never counts itself into a half-built one.
    const MXUserExclGuard locked(InitLock());
    if (initCount > 0) {
        initCount++;
        threadInits++;
        return true;
    }
    if (!AIOMgr_Init()) {
        return false;
    }
    auto* state = new ObjLibState;
    state->lock = MXUser_CreateExclLock("objLibLock", 0xFEFFFFFF);
    state->handles = RbtInt32_AllocTree();
    // The position in this table is the class id, so the order has to match the OBJ_CLASS_
    // constants: "vdisk" at 1 is OBJ_CLASS_VDISK. The 16 names take ids 0 to 15, and the first
    // class added by a back end gets 16.
    std::copy(std::begin(builtInClasses), std::end(builtInClasses), state->classes.begin());
    state->numClasses = std::size(builtInClasses);
    // Has to come before the registrations, as ObjLib_RegisterBE and the class lookup inside
    // Register find the state through this pointer.
    installedState = state;
    for (const ObjLibBuiltIn& builtIn : objLibBuiltIns) {
        if (!ObjLib_RegisterBE(builtIn.backEnd, builtIn.type)) {
            Log("OBJLIB-LIB: %s: Error registering '%s' backend.\n", "ObjLib_Init",
                builtIn.backEnd->name);
            // No back end's Init has run yet, so there is nothing to end first. initCount is still
            // 0, and a later ObjLib_Init starts afresh.
            FreeState(state);
            return false;
        }
    }
    // Comes before InitBackEnds because registering does not call Init; a back end added after
    // that pass would not be started by it.
    ObjLibPlugins_Load();
    if (!InitBackEnds(state)) {
        FreeState(state);
        return false;
    }
    Log("OBJLIB-LIB: Objlib initialized.\n");
    initCount = 1;
    threadInits++;
    return true;
}

ObjLibError ObjLib_Exit(void) {
    const MXUserExclGuard locked(InitLock());
    ObjLibState* state = installedState;
    if (initCount == 0) {
        Log("OBJLIB-LIB: %s: Called without first initializing objLib.\n", "ObjLib_Exit");
        return OBJLIB_NOT_INITED;
    }
    // Exits before the last one only lower the count and, where due, tell the back ends that this
    // thread leaves. Handles stay open.
    if (initCount > 1) {
        initCount--;
        LeaveThread(state);
        return OBJLIB_SUCCESS;
    }
    // The layer stays usable until the last object is closed: some close others in turn.
    ObjLibCloseAll(state);
    // Exit and ThreadExit may be plugin code, so both passes come before FreeState unloads the
    // plugins.
    ExitBackEnds(state, state->numTypes);
    LeaveThread(state);
    initCount = 0;
    FreeState(state);
    Log("OBJLIB-LIB: ObjLib cleanup done.\n");
    return OBJLIB_SUCCESS;
}

namespace {

// With the lock held.
bool Register(ObjLibState* state, const ObjLibBE* backEnd, ObjType type, PluginLdrPlugin* plugin) {
    if (type >= state->backEnds.size()) {
        Log("OBJLIB-LIB: %s: Too many back-ends registered.\n", "ObjLib_RegisterBE");
        return false;
    }
    if (state->backEnds[type].backEnd != nullptr) {
        Log("OBJLIB-LIB: %s: Back-end '%s' already registered\n", "ObjLib_RegisterBE",
            backEnd->name);
        return false;
    }
    // An error keeps its type in its low 8 bits, so the counter must not run past a byte. 254 is
    // the last value handed out; once the counter stands at 255, further registrations are
    // refused.
    if (state->nextErrorType == UINT8_MAX) {
        Log("OBJLIB-LIB: %s: Too many error types registered.\n", "ObjLib_RegisterBE");
        return false;
    }
    ObjLibBERecord& record = state->backEnds[type];
    record.errorType = ObjLibErrorTypeForInboxBE(type);
    if (record.errorType == OBJLIB_UNKNOWN) {
        record.errorType = state->nextErrorType++;
    }
    record.plugin = plugin;
    record.capabilities = Sorted(backEnd->capabilities);
    record.classes = Sorted(backEnd->classes);
    for (const char* const* name = backEnd->classes; name != nullptr && *name != nullptr; name++) {
        const uint32_t next = state->numClasses;
        // Adds only names that are not yet in the table, so back ends that list the same class
        // share one id. When the table is full, the name still counts in record.classes but gets
        // no id.
        if (ObjLib_StringToObjClass(*name) == OBJ_CLASS_INVALID && next < state->classes.size()) {
            // The name is stored before the count grows, since the count is what brings the entry
            // into the range that lookups search.
            state->classes[next] = *name;
            state->numClasses = next + 1;
        }
    }
    // Set after the rest of the record: readers take no lock and treat a null backEnd as an empty
    // slot, so they should not meet a back end whose lists are still being filled.
    record.backEnd = backEnd;
    // Ids need not arrive in order, so the bound follows the highest one. Registering 8 and then 3
    // leaves it at 9.
    state->numTypes = std::max<uint32_t>(state->numTypes, type + 1);
    return true;
}

}  // namespace

// The state must already be installed, as it is used without a test. ObjLib_Init calls this with
// the init lock held, so the state's lock nests inside that one; code that holds the state's lock
// must not start or end the layer.
bool ObjLib_RegisterBE(const ObjLibBE* backEnd, ObjType type) {
    ObjLibState* state = installedState;
    const MXUserExclGuard locked(state->lock);
    return Register(state, backEnd, type, nullptr);
}

bool ObjLib_RegisterDynamicBE(const ObjLibBE* backEnd, PluginLdrPlugin* plugin) {
    ObjLibState* state = installedState;
    const MXUserExclGuard locked(state->lock);
    ObjType type = OBJ_TYPE_FIRST_PLUGIN;
    if (strcasecmp(backEnd->name, "plox") == 0) {
        type = OBJ_TYPE_PLOX;
    } else if (strcasecmp(backEnd->name, "brel") == 0) {
        type = OBJ_TYPE_BREL;
    } else if (strcasecmp(backEnd->name, "rero") == 0) {
        type = OBJ_TYPE_RERO;
    } else {
        // A slot held under the same name does not count as taken. With "foo" at 8 and "bar" at 9,
        // a new "baz" gets 10, while "BAR" stops at 9, where Register turns it down as a duplicate
        // instead of giving it a second id.
        auto isTaken = [&](ObjType id) {
            const ObjLibBE* other =
                id < state->numTypes ? state->backEnds[id].backEnd.load() : nullptr;
            return other != nullptr && strcasecmp(other->name, backEnd->name) != 0;
        };
        while (isTaken(type)) {
            type++;
        }
    }
    Log("OBJLIB-LIB: %s: Back-end '%s' found and registered as type %d\n",
        "ObjLib_RegisterDynamicBE", backEnd->name, type);
    return Register(state, backEnd, type, plugin);
}

const ObjLibBEInterface* ObjLib_GetInterface(ObjType type) {
    const ObjLibBERecord* record = RecordOf(type);
    return record == nullptr || record->backEnd == nullptr ? nullptr
                                                           : record->backEnd.load()->interface;
}

const char* ObjLib_Type2Str(ObjType type) {
    const ObjLibBERecord* record = RecordOf(type);
    if (record == nullptr) {
        return nullptr;
    }
    if (record->backEnd != nullptr) {
        return record->backEnd.load()->name;
    }
    // Some ids have a name even while their slot is empty. The reverse does not hold:
    // ObjLib_IsType needs a registered back end, so ObjLib_Str2Type gives OBJ_TYPE_NONE for "brel"
    // until one is there.
    switch (type) {
        case OBJ_TYPE_PLOX:
            return "plox";
        case OBJ_TYPE_BREL:
            return "brel";
        case OBJ_TYPE_RERO:
            return "rero";
        case OBJ_TYPE_PMEM:
            return "pmem";
        default:
            return nullptr;
    }
}

ObjType ObjLib_Str2Type(const char* name) {
    const ObjLibState* state = installedState;
    for (ObjType type = 1; name != nullptr && state != nullptr && type < state->numTypes; type++) {
        if (ObjLib_IsType(type, name)) {
            return type;
        }
    }
    return OBJ_TYPE_NONE;
}

bool ObjLib_IsType(ObjType type, const char* name) {
    const ObjLibBERecord* record = RecordOf(type);
    return record != nullptr && record->backEnd != nullptr && name != nullptr &&
           strcasecmp(record->backEnd.load()->name, name) == 0;
}

bool ObjLib_IsTypeValid(ObjType type) {
    return RecordOf(type) != nullptr;
}

ObjLibError ObjLib_GetBackendNames(ObjBackendNames** names) {
    const ObjLibState* state = installedState;
    if (state == nullptr) {
        return OBJLIB_NOT_INITED;
    }
    auto* list = static_cast<ObjBackendNames*>(UtilSafeCalloc0(1, sizeof(ObjBackendNames)));
    // Leaves room for one name per id, although id 0 is skipped and nameless slots are left out.
    // Only the first `count` entries are set. The strings are copies, so the list can outlive the
    // state.
    list->names = static_cast<char**>(UtilSafeCalloc0(state->numTypes, sizeof(char*)));
    for (ObjType type = 1; type < state->numTypes; type++) {
        if (const char* name = ObjLib_Type2Str(type)) {
            list->names[list->count++] = UtilSafeStrdup0(name);
        }
    }
    *names = list;
    return OBJLIB_SUCCESS;
}

// The caller's pointer is cleared, so a second call with it does nothing. The argument itself must
// not be null.
void ObjLib_FreeBackendNames(ObjBackendNames** names) {
    ObjBackendNames* list = *names;
    *names = nullptr;
    for (uint32_t i = 0; list != nullptr && i < list->count; i++) {
        free(list->names[i]);
    }
    if (list != nullptr) {
        free(list->names);
        free(list);
    }
}

bool ObjLib_ObjClassValid(ObjClass objClass) {
    const ObjLibState* state = installedState;
    return state != nullptr && objClass != OBJ_CLASS_INVALID && objClass < state->numClasses;
}

const char* ObjLib_ObjClassToString(ObjClass objClass) {
    return ObjLib_ObjClassValid(objClass) ? ObjLibGetState()->classes[objClass].c_str()
                                          : builtInClasses[OBJ_CLASS_INVALID];
}

// Compares exactly, case included, unlike Contains. OBJ_CLASS_INVALID means not found, and is also
// the answer for the name "Invalid", which sits at index 0.
ObjClass ObjLib_StringToObjClass(const char* name) {
    const ObjLibState* state = installedState;
    if (state == nullptr) {
        return OBJ_CLASS_INVALID;
    }
    const auto end = state->classes.begin() + state->numClasses;
    const auto found = std::find(state->classes.begin(), end, name);
    return found == end ? OBJ_CLASS_INVALID : static_cast<ObjClass>(found - state->classes.begin());
}

// An id in range without a back end accepts every class, as does a back end that lists none.
// Otherwise the class is compared by name, because ids of added classes depend on the order of
// registration.
bool ObjLib_ObjClassValidForBackend(ObjClass objClass, ObjType type) {
    const ObjLibBERecord* record = RecordOf(type);
    return record != nullptr && (record->backEnd == nullptr || record->classes.empty() ||
                                 Contains(record->classes, ObjLib_ObjClassToString(objClass)));
}

bool ObjLib_IsCapabilitySupported(ObjType type, const char* capability) {
    if (ObjLibGetState() == nullptr) {
        Log("OBJLIB-LIB: %s: Querying capability '%s' without initializing objLib.\n",
            "ObjLib_IsCapabilitySupported", capability);
        return false;
    }
    const ObjLibBERecord* record = RecordOf(type);
    if (record == nullptr) {
        Log("OBJLIB-LIB: %s: Querying capability '%s' on invalid object type %u.\n",
            "ObjLib_IsCapabilitySupported", capability, type);
        return false;
    }
    return record->backEnd != nullptr && Contains(record->capabilities, capability);
}

bool ObjLib_TestHooksAvailable(void) {
    return false;
}

// Folds the types handed out by Register into OBJLIB_DYNAMIC, so callers can switch over the
// result without knowing those numbers. nextErrorType is the next one to give away and therefore
// lies outside the range. Without a state the low byte comes back as it is.
uint32_t ObjLib_GetErrorType(ObjLibError error) {
    const uint32_t type = error & 0xFF;
    const ObjLibState* state = installedState;
    return type >= OBJLIB_FIRST_DYNAMIC && state != nullptr && type < state->nextErrorType
               ? static_cast<uint32_t>(OBJLIB_DYNAMIC)
               : type;
}

const char* ObjLib_Err2MsgString(ObjLibError error) {
    static constexpr const char* unknown =
        "@&!*@*@(msg.objlib.unknown)Invalid object library error";
    const uint64_t code = ObjLib_ErrorCode(error);
    const ObjLibError type = error & 0xFF;
    switch (type) {
        case OBJLIB_SUCCESS:
            return "@&!*@*@(msg.objlib.success)Success";
        case OBJLIB_AIOMGR:
            return AIOMgr_Err2MsgString(code);
        case OBJLIB_FILEIO:
            return FileIO_MsgError(static_cast<FileIOResult>(code));
        case OBJLIB_ERRNO:
            return Err_Errno2String(static_cast<int32_t>(code));
        case OBJLIB_READ_EOF:
            return "@&!*@*@(msg.objlib.readeof)Read beyond end of object";
        case OBJLIB_WRITE_EOF:
            return "@&!*@*@(msg.objlib.writeeof)Write beyond end of object";
        case OBJLIB_READ_ONLY:
            return "@&!*@*@(msg.objlib.readonly)Read only object";
        case OBJLIB_INVALID_OBJID:
            return "@&!*@*@(msg.objlib.invalObjID)Invalid object ID";
        case OBJLIB_INVALID:
            return "@&!*@*@(msg.objlib.invalid)One of the parameters supplied is invalid";
        case OBJLIB_INVALID_BACKEND:
            return "@&!*@*@(msg.objlib.invalidBE)Invalid object backend";
        case OBJLIB_UNSUPPORTED:
            return "@&!*@*@(msg.objlib.unsupp)Operation not supported";
        case OBJLIB_UNSUPPORTED_VERSION:
            return "@&!*@*@(msg.objlib.unsupportedversion)The version of the object is different "
                   "than the version supported by this program";
        case OBJLIB_NOT_INITED:
            return "@&!*@*@(msg.objlib.uninit)Object library has not been initialized";
        case OBJLIB_CANCELLED:
            return "@&!*@*@(msg.objlib.cancelled)Cancelled";
        case OBJLIB_TOO_MANY_SNAPSHOTS:
            return "@&!*@*@(msg.objlib.toomanySnapshots)The number of snapshots for this object "
                   "has exceeded supported limits";
        case OBJLIB_INCOMPATIBLE:
            return "@&!*@*@(msg.objlib.incompatibleObject)The operation is not supported on this "
                   "type of object";
        case OBJLIB_INVALID_POLICY:
            return "@&!*@*@(msg.objlib.invalidPolicy)Invalid policy specified for the given object";
        case OBJLIB_MANAGED:
            return "@&!*@*@(msg.objlib.managed)Trying to delete an unmanaged object when the "
                   "object is managed";
        case OBJLIB_UNKNOWN:
            return "@&!*@*@(msg.objlib.unknownerr)Unknown object error";
        case OBJLIB_INVALID_DEVICE:
            return "@&!*@*@(msg.objlib.invalidDevice)Invalid disk device";
        case OBJLIB_NO_PERMISSION:
            return "@&!*@*@(msg.objlib.noPermission)Insufficient permission";
        default:
            break;
    }
    // Types without a case above may belong to a back end, which then gets the code without the
    // type byte to find its own text. Operation skips empty slots, whose error type Register has
    // not assigned.
    if (const ObjLibState* state = installedState) {
        for (ObjType i = 0; i < state->numTypes; i++) {
            const ObjLibBERecord& record = state->backEnds[i];
            const auto Text = Operation(record, &ObjLibBEInterface::Err2MsgString);
            if (Text != nullptr && record.errorType == type) {
                return Text(code);
            }
        }
    }
    return unknown;
}

// Gives the plain English text, without the message id in parentheses that the other form carries
// in front.
const char* ObjLib_Err2String(ObjLibError error) {
    return SplitMsgId(ObjLib_Err2MsgString(error)).english;
}

// An unknown name becomes OBJ_TYPE_NONE, for which RecordOf has no record, so the answer is
// OBJLIB_UNKNOWN.
uint32_t ObjLib_GetBEErrorType(const char* backEnd) {
    const ObjLibBERecord* record = RecordOf(ObjLib_Str2Type(backEnd));
    if (record == nullptr) {
        Log("OBJLIB-LIB: %s: Invalid backend name '%s'.\n", "ObjLib_GetBEErrorType", backEnd);
        return OBJLIB_UNKNOWN;
    }
    return record->errorType;
}

bool ObjLib_IsErrorBEType(ObjLibError error, const char* backEnd) {
    if (ObjLibGetState() == nullptr) {
        return false;
    }
    const uint32_t type = ObjLib_GetBEErrorType(backEnd);
    // Without the first test, an error of type OBJLIB_UNKNOWN would seem to come from a back end
    // that isn't registered.
    return type != OBJLIB_UNKNOWN && type == (error & 0xFF);
}

// With an unknown name the error still carries the code, but under OBJLIB_UNKNOWN, so
// ObjLib_IsErrorBEType won't match it to that name.
ObjLibError ObjLib_MakeBEError(const char* backEnd, uint64_t code) {
    return ObjLib_MakeError(ObjLib_GetBEErrorType(backEnd), code);
}
