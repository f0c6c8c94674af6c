/*
 * Checks key locators through their C interface: the order of lists, how calls answer a locator of
 * the wrong kind, the class of a type, and generated ids. The helpers put raw results into owners,
 * and a test releases an element from its owner before a list takes it. Lists of role links become
 * strings of digits, so one comparison covers the whole order.
 */
#include "object/keyLocator.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <string>

namespace {

OwnedKeyLocator NewRole(uint32_t role) {
    KeyLocator* link;
    EXPECT_EQ(KeyLocator_CreateLinkToRole(role, &link), KEYLOC_ERROR_SUCCESS);
    return OwnedKeyLocator(link);
}

OwnedKeyLocator NewList() {
    KeyLocator* list;
    EXPECT_EQ(KeyLocator_CreateList(&list), KEYLOC_ERROR_SUCCESS);
    return OwnedKeyLocator(list);
}

// Walks the list from both ends and prepends on the way back, so the two strings agree only if the
// links in both directions describe the same order. Elements must be links to roles.
std::string Roles(const KeyLocator* list) {
    std::string forward, backward;
    for (auto* e = KeyLocator_ListFirst(list); e != nullptr; e = KeyLocator_ListNext(list, e)) {
        forward += std::to_string(KeyLocator_GetIndirect(e)->role);
    }
    for (auto* e = KeyLocator_ListLast(list); e != nullptr; e = KeyLocator_ListPrev(list, e)) {
        backward = std::to_string(KeyLocator_GetIndirect(e)->role) + backward;
    }
    EXPECT_EQ(forward, backward);
    return forward;
}

TEST(KeyLocator, ListsKeepTheirOrder) {
    const OwnedKeyLocator list = NewList();
    EXPECT_TRUE(KeyLocator_ListIsEmpty(list.get()));
    KeyLocator* middle = NewRole(3).release();
    EXPECT_TRUE(KeyLocator_ListAddFirst(list.get(), middle));
    EXPECT_TRUE(KeyLocator_ListAddFirst(list.get(), NewRole(1).release()));
    EXPECT_TRUE(KeyLocator_ListAddLast(list.get(), NewRole(5).release()));
    // The list grows as 3, 13, 135, 1235, 12345, with middle as the anchor of the last two steps.
    EXPECT_TRUE(KeyLocator_ListAddBefore(list.get(), middle, NewRole(2).release()));
    EXPECT_TRUE(KeyLocator_ListAddAfter(list.get(), middle, NewRole(4).release()));
    EXPECT_EQ(Roles(list.get()), "12345");

    // Removal unlinks the element without destroying it, so the same pointer can go into another
    // list, which then owns it.
    EXPECT_TRUE(KeyLocator_ListRemove(list.get(), middle));
    const OwnedKeyLocator other = NewList();
    EXPECT_TRUE(KeyLocator_ListAddLast(other.get(), middle));
    EXPECT_EQ(Roles(list.get()), "1245");
    EXPECT_EQ(Roles(other.get()), "3");
}

TEST(KeyLocator, WhatIsNoListIsLeftAlone) {
    const OwnedKeyLocator link = NewRole(1), element = NewRole(2);
    EXPECT_FALSE(KeyLocator_ListIsEmpty(link.get()));
    EXPECT_EQ(KeyLocator_ListFirst(link.get()), nullptr);
    EXPECT_FALSE(KeyLocator_ListAddLast(link.get(), element.get()));
    // A refused element stays with its owner, and its links still point to themselves.
    EXPECT_EQ(element->links.next, &element->links);
    CryptoKey* key;
    EXPECT_EQ(KeyLocator_Extract(link.get(), &key), KEYLOC_ERROR_NOT_A_LEAF);
    EXPECT_EQ(key, nullptr);
}

TEST(KeyLocator, TypesHaveTheirClasses) {
    const uint32_t classes[] = {1, 1, 2, 2, 2, 2, 2, 3, 3};
    for (int32_t type = 1; type <= 9; ++type) {
        EXPECT_TRUE(KeyLocatorIsTypeLegal(type));
        EXPECT_EQ(KeyLocatorTypeToClass(static_cast<uint32_t>(type)), classes[type - 1]);
        EXPECT_EQ(KeyLocatorCanCacheType(type), type >= 3 && type <= 6);
    }
    EXPECT_FALSE(KeyLocatorIsTypeLegal(0));
    EXPECT_FALSE(KeyLocatorIsTypeLegal(-1));
    EXPECT_FALSE(KeyLocatorIsTypeLegal(10));
    EXPECT_DEATH(KeyLocatorTypeToClass(10), "NOT_REACHED keyLocator.cpp");
}

TEST(KeyLocator, UniqueIdIsShortText) {
    char* text;
    ASSERT_EQ(KeyLocatorGenerateUniqueId(&text), KEYLOC_ERROR_SUCCESS);
    EXPECT_EQ(strlen(text), 12u);
    EXPECT_EQ(text[11], '=');
    free(text);
}

}  // namespace
