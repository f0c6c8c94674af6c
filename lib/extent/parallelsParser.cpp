// libxml2 is loaded when the first such disk is opened: nobody else needs it.
#include "extent/parallelsParserInt.h"

#include <dlfcn.h>
#include <libxml/xpath.h>

#include <algorithm>
#include <cctype>
#include <cstring>
#include <functional>
#include <memory>
#include <mutex>

#include "base/strUtil.h"

namespace {

// A snapshot with this as its parent has none.
constexpr char noGuid[] = "{00000000-0000-0000-0000-000000000000}";
// Marks a number that is absent or unreadable, so a real value of 4294967295 can't be told from
// it.
constexpr uint32_t missing = UINT32_MAX;

// The types come from the headers, so a call through these pointers is checked like a direct one,
// yet the program needn't be linked against the library.
struct LibXml {
    decltype(&xmlSetGenericErrorFunc) SetGenericErrorFunc;
    decltype(&xmlParseFile) ParseFile;
    decltype(&xmlXPathNewContext) XPathNewContext;
    decltype(&xmlXPathEval) XPathEval;
    decltype(&xmlXPathFreeContext) XPathFreeContext;
    decltype(&xmlXPathFreeObject) XPathFreeObject;
    decltype(&xmlFreeDoc) FreeDoc;
};

// NULL while the system doesn't have it.
const LibXml* LoadLibXml() {
    static std::mutex lock;
    static LibXml library;
    static bool loaded = false;
    // Guards the table and the flag against several threads opening their first disk at once. A
    // success is remembered; after a failure the next call tries again.
    const std::lock_guard hold(lock);
    if (loaded) {
        return &library;
    }
    // The handle isn't closed after a success, as the pointers lead into the library.
    void* handle = dlopen("libxml2.so.2", RTLD_LAZY | RTLD_GLOBAL);
    const auto load = [handle](auto* function, const char* name) {
        *function =
            reinterpret_cast<std::remove_pointer_t<decltype(function)>>(dlsym(handle, name));
        return *function != nullptr;
    };
    // Stops at the first function that isn't found, and only a complete table is ever handed out.
    loaded = handle != nullptr && load(&library.SetGenericErrorFunc, "xmlSetGenericErrorFunc") &&
             load(&library.ParseFile, "xmlParseFile") &&
             load(&library.XPathNewContext, "xmlXPathNewContext") &&
             load(&library.XPathEval, "xmlXPathEval") &&
             load(&library.XPathFreeContext, "xmlXPathFreeContext") &&
             load(&library.XPathFreeObject, "xmlXPathFreeObject") &&
             load(&library.FreeDoc, "xmlFreeDoc");
    return loaded ? &library : nullptr;
}

// Takes the place of libxml2's own handler, which would print parse errors to stderr.
void IgnoreMessage(void*, const char*, ...) {}

std::string Lower(std::string text) {
    // The lambda takes an unsigned char because tolower is undefined for negative values, which
    // plain chars above 127 may be.
    std::transform(text.begin(), text.end(), text.begin(),
                   [](unsigned char c) { return std::tolower(c); });
    return text;
}

// The type is checked because the list of children also holds the white space between elements, as
// text nodes. Names must match in case.
bool IsNamed(const xmlNode* node, const char* name) {
    return node->type == XML_ELEMENT_NODE &&
           strcmp(reinterpret_cast<const char*>(node->name), name) == 0;
}

// The text of a node's child of that name; empty when there is none.
std::string ChildText(const xmlNode* node, const char* name) {
    for (const xmlNode* child = node->children; child != nullptr; child = child->next) {
        // libxml2 keeps the text of an element in a child node of its own, not in the element.
        // Only the first such node is read, and an element without one is passed over.
        if (IsNamed(child, name) && child->children != nullptr &&
            child->children->content != nullptr) {
            return reinterpret_cast<const char*>(child->children->content);
        }
    }
    return "";
}

uint32_t ChildNumber(const xmlNode* node, const char* name) {
    uint32_t value = 0;
    return StrUtil_StrToUint(&value, ChildText(node, name).c_str()) ? value : missing;
}

bool ParseParameters(const xmlNode* node, ParallelsDescriptorData* data) {
    // ParallelsParseDiskDescriptor sets the size to `missing` beforehand, which serves here as the
    // sign that no parameters have been read yet.
    if (data->diskSize != missing) {
        return true;  // the first one counts
    }
    data->diskSize = ChildNumber(node, "Disk_size");
    data->cylinders = ChildNumber(node, "Cylinders");
    data->heads = ChildNumber(node, "Heads");
    data->sectors = ChildNumber(node, "Sectors");
    // The one optional value: without it, the data starts right at the beginning.
    const uint32_t padding = ChildNumber(node, "Padding");
    data->padding = padding != missing ? padding : 0;
    return data->diskSize != missing && data->cylinders != missing && data->heads != missing &&
           data->sectors != missing;
}

bool ParseSnapshot(const xmlNode* node, ParallelsDescriptorData* data) {
    const std::string guid = ChildText(node, "GUID");
    const std::string parent = ChildText(node, "ParentGUID");
    // The insertion fails for a GUID that is already there, so a duplicate makes the whole
    // descriptor invalid. Both ids are put in lower case because the look-ups in
    // ParallelsParserGetParent are too.
    return !guid.empty() && !parent.empty() &&
           data->snapshots.emplace(Lower(guid), Lower(parent)).second;
}

// One stretch of the disk with an image file for each snapshot that has data there; all images get
// the same range. Returns false for a stretch without images.
bool ParseStorage(const xmlNode* node, ParallelsDescriptorData* data) {
    const uint32_t start = ChildNumber(node, "Start");
    const uint32_t end = ChildNumber(node, "End");
    const uint32_t blockSize = ChildNumber(node, "Blocksize");
    // The end is exclusive. That it lies behind the start also guarantees that the loop in
    // ParallelsParserGetExtents moves forward.
    if (start == missing || end == missing || blockSize == missing || end <= start) {
        return false;
    }
    bool any = false;
    for (const xmlNode* child = node->children; child != nullptr; child = child->next) {
        if (!IsNamed(child, "Image")) {
            continue;
        }
        ParallelsExtentData extent = {ChildText(child, "GUID"),
                                      ChildText(child, "Type"),
                                      ChildText(child, "File"),
                                      start,
                                      end,
                                      blockSize};
        if (extent.guid.empty() || extent.type.empty() || extent.fileName.empty()) {
            return false;
        }
        data->extents.push_back(std::move(extent));
        any = true;
    }
    return any;
}

// Hands each node that an expression finds to the function. FALSE when there is none, or when the
// function says so of one.
bool ForEachNode(const LibXml* xml, xmlXPathContext* context, const char* expression,
                 bool (*parse)(const xmlNode* node, ParallelsDescriptorData* data),
                 ParallelsDescriptorData* data) {
    // Releases the result on every way out; a null result never reaches the release function.
    const std::unique_ptr<xmlXPathObject, decltype(xml->XPathFreeObject)> found(
        xml->XPathEval(reinterpret_cast<const xmlChar*>(expression), context),
        xml->XPathFreeObject);
    if (found == nullptr || found->nodesetval == nullptr || found->nodesetval->nodeNr == 0) {
        return false;
    }
    for (int i = 0; i < found->nodesetval->nodeNr; i++) {
        if (!parse(found->nodesetval->nodeTab[i], data)) {
            return false;
        }
    }
    return true;
}

}  // namespace

bool ParallelsParseDiskDescriptor(const char* path, ParallelsDescriptorData* data) {
    *data = {};
    // Must come before parsing, as ParseParameters takes any other value for parameters already
    // read.
    data->diskSize = missing;
    const LibXml* xml = LoadLibXml();
    if (xml == nullptr) {
        return false;
    }
    xml->SetGenericErrorFunc(nullptr, IgnoreMessage);  // kept for each thread apart
    const std::unique_ptr<xmlDoc, decltype(xml->FreeDoc)> document(xml->ParseFile(path),
                                                                   xml->FreeDoc);
    if (document == nullptr) {
        return false;
    }
    // Declared after the document and so destroyed before it, since the context refers to the
    // document.
    const std::unique_ptr<xmlXPathContext, decltype(xml->XPathFreeContext)> context(
        xml->XPathNewContext(document.get()), xml->XPathFreeContext);
    // All three parts must be there. Even a disk without a history needs one entry among its
    // snapshots, as ForEachNode fails when it finds nothing.
    const bool whole =
        context != nullptr &&
        ForEachNode(xml, context.get(), "//Disk_Parameters", ParseParameters, data) &&
        ForEachNode(xml, context.get(), "//Snapshots/Shot", ParseSnapshot, data) &&
        ForEachNode(xml, context.get(), "//StorageData/Storage", ParseStorage, data);
    // The searches below take the first match, so of several equal entries the one written last in
    // the text wins. After a failure the data may be half filled and must not be used.
    std::reverse(data->extents.begin(), data->extents.end());
    return whole;
}

bool ParallelsParserGetExtents(const ParallelsDescriptorData& data, const std::string& fileName,
                               std::vector<ParallelsExtentData>* extents) {
    extents->clear();
    // The file name only serves to find the snapshot; the stretches are then gathered by its GUID,
    // whichever of its files was named.
    const auto image = std::find_if(
        data.extents.begin(), data.extents.end(),
        [&](const ParallelsExtentData& extent) { return extent.fileName == fileName; });
    // Refusing an empty disk means that success always comes with at least one stretch.
    if (image == data.extents.end() || data.diskSize == 0) {
        return false;
    }
    // Each stretch must begin exactly where the last one ended. For a size of 2000 with stretches
    // 0 to 1000 and 1000 to 2000, the start goes 0, 1000, 2000 and the loop ends; with a gap at
    // 1000 the search finds nothing and the call fails.
    for (uint32_t start = 0; start < data.diskSize; start = extents->back().end) {
        const auto next = std::find_if(
            data.extents.begin(), data.extents.end(), [&](const ParallelsExtentData& extent) {
                return extent.start == start && extent.guid == image->guid;
            });
        if (next == data.extents.end()) {
            return false;
        }
        extents->push_back(*next);
    }
    return true;
}

// True with an empty name means that there is no parent; false means that the snapshot is unknown
// or that its parent has no image.
bool ParallelsParserGetParent(const ParallelsDescriptorData& data, const std::string& guid,
                              std::string* fileName) {
    fileName->clear();
    const auto snapshot = data.snapshots.find(Lower(guid));
    if (snapshot == data.snapshots.end()) {
        return false;
    }
    if (snapshot->second == noGuid) {
        return true;
    }
    // Any file of the parent will do, as DescriptorOpenParallels3x finds the other stretches from
    // a single name.
    const auto image = std::find_if(
        data.extents.begin(), data.extents.end(),
        [&](const ParallelsExtentData& extent) { return Lower(extent.guid) == snapshot->second; });
    if (image == data.extents.end()) {
        return false;
    }
    *fileName = image->fileName;
    return true;
}
