#include "system/productState.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <utility>

#include "base/escape.h"
#include "base/owned.h"
#include "base/strUtil.h"
#include "base/util.h"
#include "base/verify.h"

namespace {

constexpr uint32_t defaultProduct = 2;
constexpr char defaultName[] = "Zandor Qlxi";
constexpr char defaultVersion[] = "1.0.0";
constexpr char registryFolder[] = "SOFTWARE\\Zandor, Inc.\\";

// A field takes the first value that it is given and keeps it. Readers need no lock, since a panic
// reads these too.
template <typename T>
class Field {
public:
    template <typename Value>
    void Set(const Value& value) {
        const T* none = nullptr;
        const T* mine = new T(value);
        if (!mValue.compare_exchange_strong(none, mine)) {
            delete mine;
        }
    }
    const T* Get() const {
        return mValue.load();
    }

private:
    std::atomic<const T*> mValue = nullptr;
};

void SetText(Field<std::string>& field, const char* text) {
    if (text != nullptr) {
        field.Set(text);
    }
}

const char* Text(const Field<std::string>& field, const char* fallback) {
    const std::string* text = field.Get();
    return text == nullptr ? fallback : text->c_str();
}

constinit Field<uint64_t> product;
constinit Field<std::string> productName;
constinit Field<std::string> version;
constinit Field<std::string> configName;
constinit Field<uint64_t> capabilities;
constinit Field<std::string> bundleIdentifier;
constinit Field<uint64_t> helpProduct;
constinit Field<std::string> helpVersion;
constinit std::atomic<uint32_t> buildNumber = 0;
constinit std::atomic<bool> identitySet = false;

// Texts made from the fields stay, for a caller may still hold one when a field changes.
const char* Keep(std::string text) {
    static std::mutex lock;
    static auto& texts = *new std::set<std::string>;
    const std::lock_guard guard(lock);
    return texts.insert(std::move(text)).first->c_str();
}

// Serialised texts write the two characters that structure them as "#" and two hex digits.
constexpr char escape = '#';
constexpr char separator = ';';

std::string Take(char* text) {
    VERIFY(text != nullptr);
    return Owned<char>(text).get();
}

std::string Escaped(const char* text) {
    constexpr auto special = [] {
        std::array<int32_t, 256> table = {};
        table[escape] = table[separator] = 1;
        return table;
    }();
    return Take(Escape_Do(escape, special.data(), text, strlen(text), nullptr));
}

std::string Unescaped(std::string_view text) {
    return Take(Escape_Undo(escape, text.data(), text.size(), nullptr));
}

}  // namespace

void ProductState_Set(uint64_t newProduct, const char* name, const char* newVersion,
                      uint32_t newBuildNumber, uint64_t newCapabilities,
                      const char* newBundleIdentifier) {
    if (identitySet.exchange(true)) {
        return;
    }
    product.Set(newProduct);
    SetText(productName, name);
    SetText(version, newVersion);
    buildNumber = newBuildNumber;
    capabilities.Set(newCapabilities);
    SetText(bundleIdentifier, newBundleIdentifier);
}

void ProductState_SetProduct(uint64_t value) {
    product.Set(value);
}

void ProductState_SetName(const char* name) {
    SetText(productName, name);
}

void ProductState_SetConfigName(const char* name) {
    SetText(configName, name);
}

void ProductState_SetHelp(uint64_t shownProduct, const char* shownVersion) {
    helpProduct.Set(shownProduct);
    SetText(helpVersion, shownVersion);
}

uint32_t ProductState_GetProduct() {
    const uint64_t* value = product.Get();
    const uint32_t mask = value == nullptr ? 0 : static_cast<uint32_t>(*value);
    return mask == 0 ? defaultProduct : mask;
}

bool ProductState_IsProduct(uint32_t mask) {
    return (ProductState_GetProduct() & mask) != 0;
}

const char* ProductState_GetName() {
    return Text(productName, defaultName);
}

const char* ProductState_GetVersion() {
    return Text(version, defaultVersion);
}

const char* ProductState_GetBundleIdentifier() {
    return Text(bundleIdentifier, "");
}

const char* ProductState_GetConfigName() {
    return Text(configName, ProductState_GetName());
}

uint32_t ProductState_GetBuildNumber() {
    return buildNumber;
}

const char* ProductState_GetBuildNumberString() {
    const uint32_t number = buildNumber;
    return Keep("build-" + (number == 0 ? "00000" : std::to_string(number)));
}

const char* ProductState_GetFullVersion() {
    return Keep(std::string(ProductState_GetVersion()) + ' ' + ProductState_GetBuildNumberString());
}

void ProductState_GetVersionNumber(uint32_t* major, uint32_t* minor, uint32_t* patch) {
    uint32_t numbers[3] = {};
    sscanf(ProductState_GetVersion(), "%u.%u.%u", &numbers[0], &numbers[1], &numbers[2]);
    uint32_t* const wanted[3] = {major, minor, patch};
    for (int i = 0; i < 3; i++) {
        if (wanted[i] != nullptr) {
            *wanted[i] = numbers[i];
        }
    }
}

uint64_t ProductState_GetCapabilities() {
    const uint64_t* value = capabilities.Get();
    return value == nullptr ? 0 : *value;
}

const char* ProductState_GetCompilationOption() {
    return "Release";
}

char* ProductState_GetRegistryPathForProduct(const char* name) {
    return UtilSafeStrdup0((std::string(registryFolder) + name).c_str());
}

const char* ProductState_GetRegistryPath() {
    return Keep(std::string(registryFolder) + ProductState_GetName());
}

void ProductState_GetHelp(uint32_t* shownProduct, const char** shownVersion) {
    const uint64_t* value = helpProduct.Get();
    *shownProduct = value != nullptr && *value == 0 ? 0 : ProductState_GetProduct();
    *shownVersion = Text(helpVersion, ProductState_GetVersion());
}

char* ProductState_Serialize(uint32_t fields) {
    std::string text;
    const auto add = [&](uint32_t field, const char* key, const std::string& value) {
        if ((fields & field) != 0) {
            text += std::string(key) + '=' + value + separator;
        }
    };
    add(PRODUCTSTATE_PRODUCT, "product", std::to_string(ProductState_GetProduct()));
    add(PRODUCTSTATE_NAME, "name", Escaped(ProductState_GetName()));
    add(PRODUCTSTATE_VERSION, "version", Escaped(ProductState_GetVersion()));
    add(PRODUCTSTATE_BUILDNUMBER, "buildnumber", std::to_string(ProductState_GetBuildNumber()));
    add(PRODUCTSTATE_CAPABILITIES, "capabilities", std::to_string(ProductState_GetCapabilities()));
    add(PRODUCTSTATE_BUNDLEIDENTIFIER, "bundleidentifier",
        Escaped(ProductState_GetBundleIdentifier()));
    return UtilSafeStrdup0(text.c_str());
}

uint32_t ProductState_Deserialize(const char* text) {
    uint64_t newProduct = ProductState_GetProduct();
    std::string name = ProductState_GetName();
    std::string newVersion = ProductState_GetVersion();
    uint64_t newCapabilities = ProductState_GetCapabilities();
    std::string newBundleIdentifier = ProductState_GetBundleIdentifier();

    uint32_t found = 0;
    std::string_view rest = text;
    while (!rest.empty()) {
        const std::string_view token = rest.substr(0, rest.find(separator));
        rest.remove_prefix(std::min(token.size() + 1, rest.size()));
        const size_t equals = token.find('=');
        if (equals == token.npos || equals + 1 == token.size()) {
            continue;
        }
        const std::string_view key = token.substr(0, equals);
        const std::string value = Unescaped(token.substr(equals + 1));
        if (int32_t number; key == "product" && StrUtil_StrToInt(&number, value.c_str())) {
            newProduct = static_cast<uint32_t>(number);
            found |= PRODUCTSTATE_PRODUCT;
        } else if (key == "name") {
            name = value;
            found |= PRODUCTSTATE_NAME;
        } else if (key == "version") {
            newVersion = value;
            found |= PRODUCTSTATE_VERSION;
        } else if (uint64_t mask;
                   key == "capabilities" && StrUtil_StrToUint64(&mask, value.c_str())) {
            newCapabilities = mask;
            found |= PRODUCTSTATE_CAPABILITIES;
        } else if (key == "bundleidentifier") {
            newBundleIdentifier = value;
            found |= PRODUCTSTATE_BUNDLEIDENTIFIER;
        }
    }
    ProductState_Set(newProduct, name.c_str(), newVersion.c_str(), ProductState_GetBuildNumber(),
                     newCapabilities, newBundleIdentifier.c_str());
    return found;
}
