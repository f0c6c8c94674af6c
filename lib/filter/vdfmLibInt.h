// The filters that the hypervisor's kernel has for one disk.
//
// The kernel makes a node for the disk's file: what is read and written there passes the filters
// first. One thread at a time attaches and detaches; any thread may ask and notify meanwhile.
#pragma once

#include <atomic>
#include <list>
#include <memory>
#include <string>

#include "object/objLib.h"

struct VDFMAttachment {
    uint32_t handle;  // the kernel's
    uint64_t argument;
    const char* name;
};

struct VDFMlibContext {
    std::list<VDFMAttachment> attached;
    std::atomic<bool> filtering;
    uint32_t openFlags;  // of the disk's file
    ObjHandle node;
    uint64_t nodeID;  // the kernel's numbers of both files
    std::string nodePath;
    ObjHandle unfiltered;
    uint64_t unfilteredID;
};

typedef void (*VDFMlibEnumFunc)(void* data, VDFMAttachment* attachment, const char* name,
                                uint32_t position, uint32_t count);

extern "C" {

VDFMlibContext* VDFMlib_CreateContext(void);
void VDFMlib_DestroyContext(VDFMlibContext* context);  // stops filtering, whatever fails

// Names ignore case.
bool VDFMlib_IsFilterValid(const char* name, bool* legacy);
bool VDFMlib_FilterFindAttached(VDFMlibContext* context, const char* name,
                                VDFMAttachment** attachment);

// The file, and the flags it was opened with. Everything below needs the node that this opens.
ObjLibError VDFMlib_StartFiltering(VDFMlibContext* context, ObjHandle file, uint64_t fileID,
                                   uint32_t openFlags, const char* aioMgrName, ObjHandle* node,
                                   uint64_t* nodeID);
// Gives the file back. When a filter can't be detached everything stays as it is; after any other
// failure the node is gone all the same.
ObjLibError VDFMlib_StopFiltering(VDFMlibContext* context, ObjHandle* file, uint64_t* fileID);

// A filter that is attached already is left alone.
ObjLibError VDFMlib_FilterAttach(VDFMlibContext* context, const char* name, uint64_t argument,
                                 VDFMAttachment** attachment);
ObjLibError VDFMlib_FilterDetach(VDFMlibContext* context, VDFMAttachment* attachment);
// Tries all of them. The result is the first failure.
ObjLibError VDFMlib_FilterDetachAll(VDFMlibContext* context);
ObjLibError VDFMlib_FilterControl(VDFMlibContext* context, const VDFMAttachment* attachment,
                                  void* data, uint32_t size);
ObjLibError VDFMlib_EnumAttachedFilters(VDFMlibContext* context, VDFMlibEnumFunc callback,
                                        void* data);

ObjLibError VDFMlib_NotifyStun(VDFMlibContext* context);
ObjLibError VDFMlib_NotifyUnstun(VDFMlibContext* context);
ObjLibError VDFMlib_NotifyUpdateSidecarHandle(VDFMlibContext* context,
                                              const VDFMAttachment* attachment, uint64_t handle);
ObjLibError VDFMlib_UpdateFileSize(VDFMlibContext* context, uint64_t size);
ObjLibError VDFMlib_SetUnfilteredHandles(VDFMlibContext* context, ObjHandle file, uint64_t fileID);
ObjLibError VDFMlib_GetUnfilteredHandles(const VDFMlibContext* context, ObjHandle* file,
                                         uint64_t* fileID);
}

struct VDFMlibContextDeleter {
    void operator()(VDFMlibContext* context) const {
        VDFMlib_DestroyContext(context);
    }
};
using OwnedVDFMlibContext = std::unique_ptr<VDFMlibContext, VDFMlibContextDeleter>;
