// The back ends that are there from the start, in the order of their registration.
#include "object/objBackEndsInt.h"

namespace {

// Shared by fileBE and encFileBE. A reader of such a list knows its end only by the nullptr, so a
// new entry goes in front of that.
constexpr const char* fileCapabilities[] = {"namespaceFileNeeded", "SMPFTCapable", nullptr};
constexpr const char* encObjCapabilities[] = {"namespaceFileNeeded", "snapshotPrepare",
                                              "SMPFTCapable", nullptr};
constexpr const char* pmemCapabilities[] = {"SMPFTCapable", nullptr};
constexpr const char* ploxCapabilities[] = {"nativePossible",
                                            "nativeSnapRWPossible",
                                            "nativeLCForNonPersistentDisks",
                                            "digestInheritsPolicy",
                                            "snapshotPrepare",
                                            "uniqueIdFromPath",
                                            "SMPFTCapable",
                                            "nativeRpUriConst",
                                            "allowSparseChild",
                                            "needParentObjectUnlink",
                                            nullptr};
// Of the five back ends only plox is limited to certain classes; the others give nullptr and
// thereby take every class.
constexpr const char* ploxClasses[] = {"vdisk", "snapshot", "vmnamespace", "vmswap",     "generic",
                                       "vmem",  "digest",   "sidecar",     "qebpersist", nullptr};

}  // namespace

// The values are matched to the fields by position: the last two are `reserved` and `classes`.
const ObjLibBE fileBE = {"file", &fileBEInterface, fileCapabilities, nullptr, nullptr};
const ObjLibBE encFileBE = {"encfile", &encFileBEInterface, fileCapabilities, nullptr, nullptr};
const ObjLibBE encObjBE = {"encobj", &encObjBEInterface, encObjCapabilities, nullptr, nullptr};
const ObjLibBE pmemObjBE = {"pmem", &pmemObjBEInterface, pmemCapabilities, nullptr, nullptr};
const ObjLibBE ploxObjBE = {"plox", &ploxObjBEInterface, ploxCapabilities, nullptr, ploxClasses};

// Adding a back end means raising the 5 here and in the header. A sixth row without that doesn't
// compile, while a 5 that is too large compiles and leaves a last row whose backEnd is null.
const ObjLibBuiltIn objLibBuiltIns[5] = {
    {&fileBE, OBJ_TYPE_FILE},    {&encFileBE, OBJ_TYPE_ENCFILE}, {&encObjBE, OBJ_TYPE_ENCOBJ},
    {&pmemObjBE, OBJ_TYPE_PMEM}, {&ploxObjBE, OBJ_TYPE_PLOX},
};
