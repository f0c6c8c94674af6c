// Escapes in texts: bytes as hexadecimal numbers, quoting for the shell, patterns and lists.
//
// New texts are NUL-terminated and belong to the caller; NULL when memory runs out. Buffers may
// hold NUL bytes. `length` receives the length of the new text without its NUL and may be NULL.
#pragma once

#include <cstddef>
#include <cstdint>

extern "C" {

// Writes each byte whose entry in the table of 256 isn't 0 as the escape and two hexadecimal
// digits: "%20".
char* Escape_Do(char escape, const int32_t* table, const void* buffer, size_t size, size_t* length);
char* Escape_DoString(const char* escape, const int32_t* table, const void* buffer, size_t size,
                      size_t* length);
// The way back. What isn't an escape with two digits stays as it is.
char* Escape_Undo(char escape, const void* buffer, size_t size, size_t* length);
// Into the caller's buffer. FALSE, with nothing written, when the text and its NUL don't fit.
bool Escape_UndoFixed(char escape, const void* buffer, size_t size, char* destination,
                      size_t destinationSize);

// One word for a POSIX shell, quotes included.
char* Escape_Sh(const void* buffer, size_t size, size_t* length);
// A basic regular expression that matches the text.
char* Escape_BRE(const void* buffer, size_t size, size_t* length);
// A backslash before each comma and backslash; NULL gives NULL.
char* Escape_Comma(const char* string);
// Line ends CR LF become LF.
char* Escape_AnsiToUnix(const void* buffer, size_t size, size_t* length);

// For texts in which an escape byte makes the next one literal: the first such character that isn't
// escaped, or NULL; and a new text without the escape bytes.
char* Escape_Strchr(char escape, const char* string, char character);
char* Escape_Unescape(char escape, const char* string);

// Resolves "\n", "\\" and octal numbers ("\101") in place and returns the new length. Other
// backslashes stay.
size_t Escape_UnescapeCString(char* string);
}
