// Finds elements in the results of automation commands. This searches the text and is no parser: an
// element is what stands between "<name>" and the next "</name>", in either case.
#pragma once

extern "C" {

// Searches from `start` up to `end`. The content lies in the text; `after` is behind the end tag.
// Every result may be NULL. FALSE without an end tag, but `contentStart` is then set all the same.
bool Quv_XMLFindElementText(const char* name, const char* start, const char* end,
                            const char** contentStart, const char** contentEnd, const char** after);

// The content as a string of its own. It is ended in place, or with `unescape` and a '%' in it
// turned into a new string, in which each '%' with two hexadecimal digits is one byte: `allocated`
// says so, and the caller then frees `contentStart`.
bool Quv_XMLFindStringElementText(const char* name, char* start, const char* end, bool unescape,
                                  char** contentStart, char** contentEnd, bool* allocated,
                                  char** after);

// Whether "<escaped/>" stands before the first place of the name.
bool Quv_XMLResultIsEscaped(const char* text, const char* name);
}
