// The records of a dictionary, shared by its values (dictionary.cpp) and its files
// (dictionaryFile.cpp).
#pragma once

#include <list>
#include <memory>
#include <string>

#include "base/hashTable.h"
#include "system/dictionary.h"

// Wipes a text and frees it; NULL is ignored. Leaves errno alone.
void DictionaryFreeText(char* text);

struct DictionaryTextDeleter {
    void operator()(char* text) const {
        DictionaryFreeText(text);
    }
};
using DictionaryText = std::unique_ptr<char, DictionaryTextDeleter>;

struct DictionaryLine {
    DictionaryText text;  // with its line end
    DictionaryEntry* entry = nullptr;
    // The line defines this name once more and has no effect. It may only follow the entry's own
    // line, or it would win at the next load.
    std::string repeats;
};

// Numbers stand in a cell of zeros, so that a read of another width finds what it would expect.
union DictionaryCell {
    int64_t int64;
    char* text;
    bool boolean;
    int32_t int32;
    double real;
};

struct DictionaryEntry {
    DictionaryText name;  // also the key of the index
    DictValueType type = DICT_ANY;
    DictionaryCell value = {.int64 = 0};  // texts are owned
    bool modified = false;
    bool written = false;
    bool isDefault = false;  // remembered from a read, not a setting
    bool secure = false;
    bool raw = false;       // still in the bytes of the file, whose encoding isn't known yet
    bool standsIn = false;  // a default in place of a text of the file that doesn't fit the type
    std::list<DictionaryLine>::iterator line;
    bool hasLine = false;
    DictionaryText marshalled;  // the line of an entry that has none in the file
    DictionaryText textCache;
    std::list<DictionaryEntry>::iterator self;

    DictionaryEntry() = default;
    ~DictionaryEntry();
    DictionaryEntry(const DictionaryEntry&) = delete;
    DictionaryEntry& operator=(const DictionaryEntry&) = delete;

    bool isText() const {
        return type == DICT_ANY || type == DICT_STRING;
    }
};

struct Dictionary {
    std::list<DictionaryEntry> entries;  // in order of creation
    std::list<DictionaryLine> lines;     // in order of the file
    HashTable* index = nullptr;
    std::string fileName;  // both only while a file or buffer is read
    int32_t lineNumber = 0;
    StringEncoding encoding = STRING_ENCODING_UNKNOWN;
    bool modified = false;
};

DictionaryEntry* DictionaryFind(const Dictionary* dict, const char* name);
// Takes the name and the text.
DictionaryEntry* DictionaryCreateEntry(Dictionary* dict, DictionaryText name, DictValueType type,
                                       DictionaryCell value);
void DictionaryMarkModified(Dictionary* dict, DictionaryEntry* entry);

// The value of an entry or line as it may appear in logs and messages.
const char* DictionaryShown(const char* name, bool secure, const char* text);

// The entry's value as text, in the entry itself or in `buffer`.
constexpr size_t dictionaryNumberSize = 32;
const char* DictionaryValueText(const DictionaryEntry& entry, char (&buffer)[dictionaryNumberSize]);
