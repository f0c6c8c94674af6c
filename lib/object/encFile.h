// Encrypted data files: a stream of bytes, kept in blocks that are each enciphered and
// authenticated, behind calls like those for plain files. Without a key the same calls go straight
// to a plain file.
//
// An EncFile belongs to one thread at a time. What was written is in the file for certain after a
// commit, and on storage once the file has been synced, too. Whatever happens to the process or the
// machine before the next commit is complete takes nothing of it. A compressed file is read from
// its beginning and written at its end.
#pragma once

#include <cstdint>

#include "io/fileIO.h"
#include "platform/cryptoKey.h"

struct EncFile;
struct EncFileRekey;

// Up to 11 these are FileIOResults.
typedef uint32_t EncFileError;
constexpr EncFileError ENCFILE_BAD_MAGIC = 12;
constexpr EncFileError ENCFILE_BAD_VERSION = 13;
constexpr EncFileError ENCFILE_BAD_MAC = 14;  // a wrong key, or data that was changed
constexpr EncFileError ENCFILE_NO_MEMORY = 15;
constexpr EncFileError ENCFILE_CORRUPT = 16;
constexpr EncFileError ENCFILE_CRYPTO = 17;
constexpr EncFileError ENCFILE_NEED_KEY = 18;

// Flags of a new file; an existing one keeps its own.
constexpr uint32_t ENCFILE_COMPRESSED = 0x1;
constexpr uint32_t ENCFILE_NO_MAC = 0x2;  // changes to the data won't be noticed

extern "C" {

// As FileIO_Create; the key is copied. After a failure *result is NULL. The second asks for no
// flags and creates files for their owner alone.
EncFileError EncFile_Create(EncFile** result, const char* path, uint32_t access, uint32_t action,
                            uint32_t mode, uint32_t flags, const CryptoKey* key);
EncFileError EncFile_Open(EncFile** result, const char* path, uint32_t access, uint32_t action,
                          const CryptoKey* key);
// Commits and frees the file: -1 when data may be lost. NULL is a success.
int EncFile_Close(EncFile* file);
// Brings everything written into the file. Once it has been synced, too, it is on storage.
EncFileError EncFile_Commit(EncFile* file);

// At the current position. The number of bytes goes to the last argument, which may be NULL, also
// after a failure; FILEIO_END_OF_FILE when the data ends first.
EncFileError EncFile_Read(EncFile* file, void* buffer, uint64_t length, uint64_t* bytesRead);
EncFileError EncFile_Write(EncFile* file, const void* buffer, uint64_t length,
                           uint64_t* bytesWritten);
// As lseek(): the new position, or all bits set. A position before the start becomes the start.
// That is the only place to which the position of a compressed file can be moved.
uint64_t EncFile_Seek(EncFile* file, int64_t offset, uint32_t whence);
// FALSE leaves the reason in errno. The size of a compressed file can't be changed.
bool EncFile_Truncate(EncFile* file, uint64_t size);
uint64_t EncFile_GetSize(EncFile* file);

bool EncFile_IsEncrypted(const EncFile* file);
// 0 when the file begins like an encrypted one, else ENCFILE_BAD_MAGIC or why it couldn't be read.
EncFileError EncFile_IsEncFile(const char* path);

// The file underneath, which belongs to the EncFile. Whoever moves its position says so afterwards.
FileIODescriptor* EncFile_GetFileIODescriptor(EncFile* file);
void EncFile_ResetFileIODescriptor(EncFile* file);

// From position to position.
EncFileError EncFile_CopyData(EncFile* source, EncFile* destination, uint64_t length);
// The copy is on storage when this returns, and never compressed. After a failure nothing is left
// of it. A file isn't copied onto itself.
EncFileError EncFile_Copy(const char* sourcePath, const CryptoKey* sourceKey,
                          const char* destinationPath, const CryptoKey* destinationKey,
                          bool overwrite);

// Gives a file another key by way of a copy beside it. What a start returns is freed by one of the
// others: the first puts the copy in the place of the file, the second removes it.
EncFileError EncFile_RekeyStart(const char* path, const CryptoKey* oldKey, const CryptoKey* newKey,
                                EncFileRekey** rekey);
EncFileError EncFile_RekeyCommit(EncFileRekey* rekey);
void EncFile_RekeyAbort(EncFileRekey* rekey);

// The constant text of an error: as a message-id text (system/msgId.h), and in English alone.
const char* EncFile_MsgError(EncFileError error);
const char* EncFile_ErrorEnglish(EncFileError error);
}
