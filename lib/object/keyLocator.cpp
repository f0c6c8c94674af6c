#include "object/keyLocator.h"

#include <stdlib.h>
#include <string.h>

#include "base/base64.h"
#include "base/util.h"
#include "base/verify.h"
#include "platform/crypto.h"
#include "platform/cryptoRandom.h"

namespace {

constexpr uint32_t plainClass = 1;
constexpr uint32_t linkClass = 2;
constexpr uint32_t compoundClass = 3;

bool IsList(const KeyLocator* locator) {
    return locator->type == KEYLOCATOR_LIST;
}

// The ring that an empty list, and a locator in no list, forms with itself.
void CloseRing(KeyLocatorLinks& links) {
    links.previous = links.next = &links;
}

KeyLocator* Element(const KeyLocator* list, KeyLocatorLinks* links) {
    return links == &list->list ? nullptr : reinterpret_cast<KeyLocator*>(links);
}

void Insert(KeyLocatorLinks* previous, KeyLocatorLinks* links) {
    links->previous = previous;
    links->next = previous->next;
    previous->next->previous = links;
    previous->next = links;
}

void Unlink(KeyLocatorLinks* links) {
    links->previous->next = links->next;
    links->next->previous = links->previous;
    CloseRing(*links);
}

// These give FALSE when memory runs out. There may be nothing to copy.
bool CopyText(char*& copy, const char* text) {
    copy = text == nullptr ? nullptr : strdup(text);
    return copy != nullptr || text == nullptr;
}

bool CopyBytes(uint8_t*& copy, size_t& copyLength, const uint8_t* bytes, size_t length) {
    copy = static_cast<uint8_t*>(Util_Memdup(bytes, length));
    copyLength = length;
    return copy != nullptr || length == 0;
}

bool CopyIndirect(KeyLocatorIndirect& copy, const KeyLocatorIndirect& source) {
    if (!CopyText(copy.identifier, source.identifier)) {
        return false;
    }
    switch (source.type) {
        case KEYLOCATOR_PASSPHRASE:
            return CopyBytes(copy.passphrase.material, copy.passphrase.length,
                             source.passphrase.material, source.passphrase.length);
        case KEYLOCATOR_THREE_STRINGS:
            return CopyText(copy.strings.first, source.strings.first) &&
                   CopyText(copy.strings.second, source.strings.second) &&
                   CopyText(copy.strings.third, source.strings.third);
        case KEYLOCATOR_STRING_AND_BYTES:
            return CopyText(copy.stringAndBytes.text, source.stringAndBytes.text) &&
                   CopyBytes(copy.stringAndBytes.bytes, copy.stringAndBytes.length,
                             source.stringAndBytes.bytes, source.stringAndBytes.length);
        case KEYLOCATOR_ROLE:
            copy.role = source.role;
            return true;
        case KEYLOCATOR_FQID:
            return CopyText(copy.fqid.providerId, source.fqid.providerId) &&
                   CopyText(copy.fqid.keyId, source.fqid.keyId);
        default:
            NOT_REACHED();
    }
}

KeyLocError CopyList(KeyLocator* copy, const KeyLocator* source) {
    for (const KeyLocator* element = KeyLocator_ListFirst(source); element != nullptr;
         element = KeyLocator_ListNext(source, element)) {
        KeyLocator* elementCopy;
        const KeyLocError error = KeyLocator_Clone(element, &elementCopy);
        if (error != KEYLOC_ERROR_SUCCESS) {
            return error;
        }
        KeyLocator_ListAddLast(copy, elementCopy);
    }
    return KEYLOC_ERROR_SUCCESS;
}

KeyLocError CopyPair(KeyLocatorPair& copy, const KeyLocatorPair& source) {
    const KeyLocError error = KeyLocator_Clone(source.lockingLocator, &copy.lockingLocator);
    if (error != KEYLOC_ERROR_SUCCESS) {
        return error;
    }
    copy.keyedHash = source.keyedHash;
    return CopyBytes(copy.wrapped, copy.wrappedLength, source.wrapped, source.wrappedLength)
               ? KEYLOC_ERROR_SUCCESS
               : KEYLOC_ERROR_NO_MEMORY;
}

}  // namespace

uint32_t KeyLocator_GetType(const KeyLocator* locator) {
    return locator->type;
}

uint32_t KeyLocatorTypeToClass(uint32_t type) {
    switch (type) {
        case KEYLOCATOR_NULL:
        case KEYLOCATOR_LEAF:
            return plainClass;
        case KEYLOCATOR_PASSPHRASE:
        case KEYLOCATOR_THREE_STRINGS:
        case KEYLOCATOR_STRING_AND_BYTES:
        case KEYLOCATOR_ROLE:
        case KEYLOCATOR_FQID:
            return linkClass;
        case KEYLOCATOR_LIST:
        case KEYLOCATOR_PAIR:
            return compoundClass;
        default:
            NOT_REACHED();
    }
}

uint32_t KeyLocator_GetClass(const KeyLocator* locator) {
    return KeyLocatorTypeToClass(locator->type);
}

bool KeyLocatorIsTypeLegal(int32_t type) {
    const auto number = static_cast<uint32_t>(type);
    return number >= KEYLOCATOR_NULL && number <= KEYLOCATOR_PAIR;
}

bool KeyLocatorCanCacheType(int32_t type) {
    const auto number = static_cast<uint32_t>(type);
    return number >= KEYLOCATOR_PASSPHRASE && number <= KEYLOCATOR_ROLE;
}

KeyLocatorIndirect* KeyLocator_GetIndirect(const KeyLocator* locator) {
    return KeyLocator_GetClass(locator) == linkClass ? locator->indirect : nullptr;
}

KeyLocatorPair* KeyLocator_GetPair(const KeyLocator* locator) {
    return locator->type == KEYLOCATOR_PAIR ? locator->pair : nullptr;
}

KeyLocError KeyLocator_Extract(const KeyLocator* locator, CryptoKey** key) {
    *key = nullptr;
    if (locator->type != KEYLOCATOR_LEAF) {
        return KEYLOC_ERROR_NOT_A_LEAF;
    }
    *key = CryptoKey_Clone(locator->key);
    return *key == nullptr ? KEYLOC_ERROR_NO_MEMORY : KEYLOC_ERROR_SUCCESS;
}

bool KeyLocator_ListIsEmpty(const KeyLocator* list) {
    return IsList(list) && list->list.next == &list->list;
}

KeyLocator* KeyLocator_ListFirst(const KeyLocator* list) {
    return IsList(list) ? Element(list, list->list.next) : nullptr;
}

KeyLocator* KeyLocator_ListLast(const KeyLocator* list) {
    return IsList(list) ? Element(list, list->list.previous) : nullptr;
}

KeyLocator* KeyLocator_ListNext(const KeyLocator* list, const KeyLocator* element) {
    return IsList(list) ? Element(list, element->links.next) : nullptr;
}

KeyLocator* KeyLocator_ListPrev(const KeyLocator* list, const KeyLocator* element) {
    return IsList(list) ? Element(list, element->links.previous) : nullptr;
}

bool KeyLocator_ListAddFirst(KeyLocator* list, KeyLocator* element) {
    if (!IsList(list)) {
        return false;
    }
    Insert(&list->list, &element->links);
    return true;
}

bool KeyLocator_ListAddLast(KeyLocator* list, KeyLocator* element) {
    if (!IsList(list)) {
        return false;
    }
    Insert(list->list.previous, &element->links);
    return true;
}

bool KeyLocator_ListAddAfter(KeyLocator* list, KeyLocator* element, KeyLocator* newElement) {
    if (!IsList(list)) {
        return false;
    }
    Insert(&element->links, &newElement->links);
    return true;
}

bool KeyLocator_ListAddBefore(KeyLocator* list, KeyLocator* element, KeyLocator* newElement) {
    if (!IsList(list)) {
        return false;
    }
    Insert(element->links.previous, &newElement->links);
    return true;
}

bool KeyLocator_ListRemove(KeyLocator* list, KeyLocator* element) {
    if (!IsList(list)) {
        return false;
    }
    Unlink(&element->links);
    return true;
}

KeyLocError KeyLocator_Clone(const KeyLocator* locator, KeyLocator** copy) {
    *copy = nullptr;
    KeyLocator* skeleton;
    KeyLocError error = KeyLocatorAllocSkeleton(locator->type, &skeleton);
    if (error != KEYLOC_ERROR_SUCCESS) {
        return error;
    }
    OwnedKeyLocator owner(skeleton);
    if (locator->type == KEYLOCATOR_LEAF) {
        error = KeyLocator_Extract(locator, &skeleton->key);
    } else if (locator->type == KEYLOCATOR_LIST) {
        error = CopyList(skeleton, locator);
    } else if (locator->type == KEYLOCATOR_PAIR) {
        error = CopyPair(*skeleton->pair, *locator->pair);
    } else if (locator->type != KEYLOCATOR_NULL &&
               !CopyIndirect(*skeleton->indirect, *locator->indirect)) {
        error = KEYLOC_ERROR_NO_MEMORY;
    }
    if (error == KEYLOC_ERROR_SUCCESS) {
        *copy = owner.release();
    }
    return error;
}

void KeyLocator_Destroy(KeyLocator* locator) {
    if (locator == nullptr) {
        return;
    }
    if (locator->type == KEYLOCATOR_LEAF) {
        CryptoKey_Free(locator->key);
    } else if (locator->type == KEYLOCATOR_LIST) {
        while (KeyLocator* element = KeyLocator_ListFirst(locator)) {
            Unlink(&element->links);
            KeyLocator_Destroy(element);
        }
    } else if (locator->type == KEYLOCATOR_PAIR) {
        KeyLocator_Destroy(locator->pair->lockingLocator);
        free(locator->pair->wrapped);
        free(locator->pair);
    } else if (locator->type != KEYLOCATOR_NULL) {
        KeyLocatorDestroyIndirect(locator->indirect);
    }
    free(locator);
}

void KeyLocatorDestroyIndirect(KeyLocatorIndirect* indirect) {
    if (indirect == nullptr) {
        return;
    }
    free(indirect->identifier);
    switch (indirect->type) {
        case KEYLOCATOR_PASSPHRASE:
            Crypto_Free(indirect->passphrase.material, indirect->passphrase.length);
            break;
        case KEYLOCATOR_THREE_STRINGS:
            free(indirect->strings.first);
            free(indirect->strings.second);
            free(indirect->strings.third);
            break;
        case KEYLOCATOR_STRING_AND_BYTES:
            free(indirect->stringAndBytes.text);
            free(indirect->stringAndBytes.bytes);
            break;
        case KEYLOCATOR_ROLE:
            break;
        case KEYLOCATOR_FQID:
            free(indirect->fqid.providerId);
            free(indirect->fqid.keyId);
            break;
        default:
            NOT_REACHED();
    }
    free(indirect);
}

KeyLocError KeyLocatorAllocSkeleton(uint32_t type, KeyLocator** locator) {
    *locator = nullptr;
    const uint32_t typeClass = KeyLocatorTypeToClass(type);
    auto* skeleton = static_cast<KeyLocator*>(calloc(1, sizeof(KeyLocator)));
    if (skeleton == nullptr) {
        return KEYLOC_ERROR_NO_MEMORY;
    }
    CloseRing(skeleton->links);
    skeleton->type = type;
    bool complete = true;
    if (typeClass == linkClass) {
        skeleton->indirect =
            static_cast<KeyLocatorIndirect*>(calloc(1, sizeof(KeyLocatorIndirect)));
        complete = skeleton->indirect != nullptr;
        if (complete) {
            skeleton->indirect->type = type;
        }
    } else if (type == KEYLOCATOR_LIST) {
        CloseRing(skeleton->list);
    } else if (type == KEYLOCATOR_PAIR) {
        skeleton->pair = static_cast<KeyLocatorPair*>(calloc(1, sizeof(KeyLocatorPair)));
        complete = skeleton->pair != nullptr;
    }
    if (!complete) {
        free(skeleton);
        return KEYLOC_ERROR_NO_MEMORY;
    }
    *locator = skeleton;
    return KEYLOC_ERROR_SUCCESS;
}

KeyLocError KeyLocatorGenerateUniqueId(char** text) {
    *text = nullptr;
    uint8_t bytes[8];
    if (CryptoRandom_GetBytes(bytes, sizeof bytes) != CRYPTO_ERROR_SUCCESS) {
        return KEYLOC_ERROR_CRYPTO;
    }
    return Base64_EasyEncode(bytes, sizeof bytes, text) ? KEYLOC_ERROR_SUCCESS
                                                        : KEYLOC_ERROR_NO_MEMORY;
}
