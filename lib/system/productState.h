// Which product the library runs in: its name, version, build number and kind.
//
// The host sets these once, at its start or from a serialised text; until then built-in defaults
// stand in. The first value given to a field stays. Texts returned as `const char*` belong to this
// module and stay valid for the life of the process. All functions may be called from any thread.
#pragma once

#include <cstdint>

// The parts of a serialised identity.
enum ProductStateField : uint32_t {
    PRODUCTSTATE_PRODUCT = 0x1,
    PRODUCTSTATE_NAME = 0x2,
    PRODUCTSTATE_VERSION = 0x4,
    PRODUCTSTATE_BUILDNUMBER = 0x8,
    PRODUCTSTATE_CAPABILITIES = 0x10,
    PRODUCTSTATE_BUNDLEIDENTIFIER = 0x80,
};

extern "C" {

// Only the first call has an effect.
void ProductState_Set(uint64_t product, const char* name, const char* version, uint32_t buildNumber,
                      uint64_t capabilities, const char* bundleIdentifier);

void ProductState_SetProduct(uint64_t product);
void ProductState_SetName(const char* name);
void ProductState_SetConfigName(const char* name);
void ProductState_SetHelp(uint64_t product, const char* version);

// The product is a mask with one bit for each kind of product.
uint32_t ProductState_GetProduct();
bool ProductState_IsProduct(uint32_t mask);

const char* ProductState_GetName();
const char* ProductState_GetVersion();
const char* ProductState_GetBundleIdentifier();
// The name under which the product keeps its configuration: its own unless another was set.
const char* ProductState_GetConfigName();

uint32_t ProductState_GetBuildNumber();
// "build-12345"
const char* ProductState_GetBuildNumberString();
// "1.0.0 build-12345"
const char* ProductState_GetFullVersion();
// The numbers of a version "major.minor.patch", 0 for those that it lacks. Any pointer may be NULL.
void ProductState_GetVersionNumber(uint32_t* major, uint32_t* minor, uint32_t* patch);

uint64_t ProductState_GetCapabilities();
const char* ProductState_GetCompilationOption();

// The first is a new text, freed by the caller.
char* ProductState_GetRegistryPathForProduct(const char* name);
const char* ProductState_GetRegistryPath();

// What the help system shows: the product and version, unless others were set for it.
void ProductState_GetHelp(uint32_t* product, const char** version);

// A new text, freed by the caller, with the fields in the mask.
char* ProductState_Serialize(uint32_t fields);

// Sets the identity from such a text, as ProductState_Set does, and returns the mask of the fields
// that it held. The build number in it is ignored: it belongs to the program that runs.
uint32_t ProductState_Deserialize(const char* text);
}
