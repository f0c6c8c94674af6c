// What the library does with key locators: telling their kinds apart, lists, copies, destruction.
//
// The records and the functions that create, export and follow locators are in
// platform/keyLocator.h. A locator tree belongs to one owner at a time.
#pragma once

#include <cstdint>
#include <memory>

#include "platform/keyLocator.h"

extern "C" {

uint32_t KeyLocator_GetType(const KeyLocator* locator);
// 1 for plain locators, 2 for links, 3 for lists and pairs.
uint32_t KeyLocatorTypeToClass(uint32_t type);
uint32_t KeyLocator_GetClass(const KeyLocator* locator);
bool KeyLocatorIsTypeLegal(int32_t type);
// Whether the key that such a locator leads to may be kept for later.
bool KeyLocatorCanCacheType(int32_t type);

// The record of a link or a pair, or NULL for any other locator.
KeyLocatorIndirect* KeyLocator_GetIndirect(const KeyLocator* locator);
KeyLocatorPair* KeyLocator_GetPair(const KeyLocator* locator);
// A copy of a leaf's key; KEYLOC_ERROR_NOT_A_LEAF for any other locator.
KeyLocError KeyLocator_Extract(const KeyLocator* locator, CryptoKey** key);

// Given something that isn't a list, all of these answer FALSE or NULL and change nothing. A list
// owns its elements; a new one must be in no list, and a removed one goes back to the caller.
bool KeyLocator_ListIsEmpty(const KeyLocator* list);
KeyLocator* KeyLocator_ListFirst(const KeyLocator* list);
KeyLocator* KeyLocator_ListLast(const KeyLocator* list);
KeyLocator* KeyLocator_ListNext(const KeyLocator* list, const KeyLocator* element);
KeyLocator* KeyLocator_ListPrev(const KeyLocator* list, const KeyLocator* element);
bool KeyLocator_ListAddFirst(KeyLocator* list, KeyLocator* element);
bool KeyLocator_ListAddLast(KeyLocator* list, KeyLocator* element);
bool KeyLocator_ListAddAfter(KeyLocator* list, KeyLocator* element, KeyLocator* newElement);
bool KeyLocator_ListAddBefore(KeyLocator* list, KeyLocator* element, KeyLocator* newElement);
bool KeyLocator_ListRemove(KeyLocator* list, KeyLocator* element);

// A copy of the whole tree; NULL after a failure.
KeyLocError KeyLocator_Clone(const KeyLocator* locator, KeyLocator** copy);
// Destroys the whole tree, wiping what may be secret. Both ignore NULL.
void KeyLocator_Destroy(KeyLocator* locator);
void KeyLocatorDestroyIndirect(KeyLocatorIndirect* indirect);

// A new locator of this type with an empty payload.
KeyLocError KeyLocatorAllocSkeleton(uint32_t type, KeyLocator** locator);
// A new random text of 12 characters.
KeyLocError KeyLocatorGenerateUniqueId(char** text);
}

struct KeyLocatorDeleter {
    void operator()(KeyLocator* locator) const {
        KeyLocator_Destroy(locator);
    }
};
using OwnedKeyLocator = std::unique_ptr<KeyLocator, KeyLocatorDeleter>;
