// Copies of files.
#pragma once

struct FileIODescriptor;

extern "C" {

// Copies from the current position of the open file to its end. FALSE, with a pending message and
// no file left at `path`, when that fails.
bool File_CopyFromFd(const char* path, bool overwriteExisting, FileIODescriptor* source);
}
