// The line syntax of dictionary files: name = "value".
//
// A name holds no blanks, control bytes, '=' or '"', and doesn't begin with '#'. Blanks around
// names and values are skipped, and a '#' after the value begins a comment. A value may also stand
// without quotes. In values '|' begins an escape: two hexadecimal digits that stand for one byte.
// Written are only those for the quote, '|' itself and control bytes, so that Windows paths and
// URLs stay readable.
//
// Lines end with "\n"; a "\r" before it is dropped. All strings returned here are new and belong to
// the caller, who wipes them before freeing them, because values may be secret.
#pragma once

#include <cstddef>
#include <cstdio>

struct DynBuf;

extern "C" {

// Whether the stream starts with the UTF-8 byte-order mark, which is then skipped. Call it before
// the first line is read.
bool DictLL_ReadUTF8BOM(FILE* stream);

// 2 for a line, 1 at the end of the stream, 0 with errno after a read error. *line is the line
// without its end; *name and *value are its definition, or NULL when it holds none (a blank line, a
// comment, or something malformed). All three are NULL unless the result is 2.
int DictLL_ReadLine(FILE* stream, char** line, char** name, char** value);

// The same for the line at the start of a buffer. Returns the byte after the line and its end, or
// NULL when the buffer is empty.
const char* DictLL_UnmarshalLine(const char* buffer, size_t length, char** line, char** name,
                                 char** value);

// Appends the definition as one line, or the value as it stands when the name is NULL. FALSE, with
// nothing appended, when the line wouldn't be read back as the same or when memory runs out.
bool DictLL_MarshalLine(DynBuf* output, const char* name, const char* value);
}
