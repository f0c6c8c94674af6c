// The text of a descriptor: lines in, a descriptor out, and back.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/owned.h"
#include "base/stringEncoding.h"
#include "disk/descriptorInt.h"

struct CryptoKey;

// In bytes, with the line feed.
constexpr size_t descriptorLineLimit = 8192;

// Reads texts line by line. A line ends with LF, CR or both; a NUL ends the text.
class DescriptorLines {
public:
    virtual ~DescriptorLines() = default;
    // FALSE at the end, and after a read error, which Failed() tells apart.
    virtual bool Next(std::string* line) = 0;
    virtual bool Failed() const {
        return false;
    }
};

// Of a region of an open object. A longer line than the limit comes in pieces. More text than any
// descriptor has counts as an error.
std::unique_ptr<DescriptorLines> DescriptorLinesOfObject(ObjHandle handle, uint64_t offset,
                                                         uint64_t size);
std::unique_ptr<DescriptorLines> DescriptorLinesOfText(std::string_view text);

// Comments and blank lines say nothing.
bool DescriptorIsMeaningful(const std::string& line);

// Fills an empty descriptor. `keys` may be NULL.
DiskLibError DescriptorParse(DescriptorLines* lines, Descriptor* descriptor, DiskLibOpenFlags flags,
                             KeySafeUserRing* ring, DiskLibDataKeys* keys);
DiskLibError DescriptorCompose(Descriptor* descriptor, std::string* text);

// A line end within a text would begin another line of the descriptor.
bool DescriptorHasLineEnd(const char* text);

// The name in an extent's text, or NULL when it names nothing.
Owned<char> DescriptorExtentName(const DescriptorExtent& extent);
// Today's id of an object that the extent names by an outdated one; else NULL.
Owned<char> DescriptorCurrentUri(const Descriptor* descriptor, const DescriptorExtent& extent);

const char* DescriptorAccessName(uint32_t access);
const char* DescriptorExtentKeyword(ExtentType type);

// Converts between UTF-8 and the encoding of a descriptor's text. In writing, `upgraded` tells that
// the encoding can't represent the text, which then stays UTF-8.
DiskLibError DescriptorStrReadHandleEncoding(char** text, StringEncoding encoding);
DiskLibError DescriptorStrWriteHandleEncoding(std::string* text, StringEncoding encoding,
                                              bool* upgraded);

// --- Encrypted texts

// Stands in clear before an encrypted text, for those without its key.
struct DescriptorNoIOInfo {
    char adapterType[16];
    uint32_t virtualHWVersion;
    uint32_t CID;
};
static_assert(sizeof(DescriptorNoIOInfo) == 24);

constexpr uint64_t descriptorPackageLimit = 16 << 20;

// Any result may be NULL: then that piece is only looked for.
DiskLibError DescriptorReadPackage(ObjHandle handle, uint64_t offset, uint64_t size,
                                   KeySafe** keySafe, std::string* data);
DiskLibError DescriptorGetKeyFromKeySafe(const KeySafe* keySafe, CryptoKey** key);
DiskLibError DescriptorFileEncrypt(std::string_view text, const DescriptorNoIOInfo& info,
                                   const KeySafe* keySafe, std::string* package);

// --- Storage

struct DescriptorTarget {
    const char* path;
    uint64_t embeddedOffset;  // in bytes; 0: the whole file
    uint64_t embeddedSize;
    bool isLocked;     // by the open disk
    bool create;       // when it is missing
    bool directWrite;  // not through a temporary file
    bool isPackage;    // not a text that is read line by line
    const char* hintFile;
    bool skipIfSame;  // write nothing when another process has written the same already
};
DiskLibError DescriptorWriteFromBuffer(const DescriptorTarget& target, const std::string& text);

// A copy with everything that is written to the file.
std::unique_ptr<Descriptor, void (*)(Descriptor*)> DescriptorCopy(const Descriptor* descriptor,
                                                                  bool keepCompanions);
Descriptor* DescriptorNew(const char* path);

// --- Changes without the disk's lock (descriptorShared.cpp)

// Notes what the file holds, to tell later what was changed here and what by others.
void DescriptorRemember(Descriptor* descriptor);
void DescriptorForget(Descriptor* descriptor);
// Reads the file again, with the keys that it was read with.
DiskLibError DescriptorReread(const Descriptor* descriptor, Descriptor** fresh);
// Refused while a writer has the disk.
DiskLibError DescriptorWriteShared(Descriptor* descriptor);
