// Which filters a disk is to have: from storage policies, from lists that users write and from the
// filters that a disk has already.
#include <strings.h>

#include <cctype>
#include <cstring>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/owned.h"
#include "base/util.h"
#include "filter/filtLibInt.h"
#include "system/msgList.h"

namespace {

struct ConfigDeleter {
    void operator()(FiltLibFilterConfig* config) const {
        FiltLib_FreeFilterConfig(config);
    }
};
using OwnedConfig = std::unique_ptr<FiltLibFilterConfig, ConfigDeleter>;

// --- Lists that end with NULL

template <typename Item>
uint32_t Count(Item* const* list) {
    uint32_t count = 0;
    while (list != nullptr && list[count] != nullptr) {
        count++;
    }
    return count;
}

template <typename Item>
Item** EmptyList() {
    return static_cast<Item**>(UtilSafeCalloc0(1, sizeof(Item*)));
}

template <typename Item>
void Append(Item*** list, Item* item) {
    const uint32_t count = Count(*list);
    *list = static_cast<Item**>(UtilSafeRealloc0(*list, (count + 2) * sizeof(Item*)));
    (*list)[count] = item;
    (*list)[count + 1] = nullptr;
}

OwnedConfig NewConfig() {
    OwnedConfig config(
        static_cast<FiltLibFilterConfig*>(UtilSafeCalloc0(1, sizeof(FiltLibFilterConfig))));
    config->entries = EmptyList<FiltLibFilterEntry>();
    return config;
}

void CopyProperties(FiltLibFilterEntry* entry, DULSE_DiskProperty* const* properties) {
    for (uint32_t i = 0; i < Count(properties); i++) {
        Append(&entry->properties,
               FiltLibConfigAllocProp(properties[i]->key, properties[i]->value));
    }
}

void FreeEntry(FiltLibFilterEntry* entry) {
    for (uint32_t i = 0; i < Count(entry->properties); i++) {
        free(entry->properties[i]->key);
        free(entry->properties[i]->value);
        free(entry->properties[i]);
    }
    free(entry->properties);
    free(entry->name);
    free(entry->className);
    free(entry);
}

// --- Texts

// All pieces, empty ones too.
std::vector<std::string> Split(std::string_view text, char delimiter) {
    std::vector<std::string> pieces;
    for (size_t end; (end = text.find(delimiter)) != text.npos; text.remove_prefix(end + 1)) {
        pieces.emplace_back(text.substr(0, end));
    }
    pieces.emplace_back(text);
    return pieces;
}

// Cuts the text at the first delimiter. What followed is without data when there was none.
std::string_view CutAt(std::string* text, char delimiter) {
    const size_t end = text->find(delimiter);
    if (end == text->npos) {
        return {};
    }
    (*text)[end] = '\0';
    return text->c_str() + end + 1;
}

// "NAME@CLASS:KEY=VALUE:KEY=VALUE,NAME". NULL when it isn't such a list.
OwnedConfig ParseSpecList(const char* specList) {
    OwnedConfig config = NewConfig();
    for (const std::string& item : Split(specList, ',')) {
        std::vector<std::string> parts = Split(item, ':');
        const std::string_view className = CutAt(&parts[0], '@');
        if (parts[0].c_str()[0] == '\0' || (className.data() != nullptr && className.empty())) {
            return nullptr;
        }
        FiltLibFilterEntry* entry = FiltLibConfigAllocFilterInfo(parts[0].c_str(), className.data(),
                                                                 FILTLIB_ENTRY_SPEC_LIST);
        Append(&config->entries, entry);
        for (size_t i = 1; i < parts.size(); i++) {
            const std::string_view value = CutAt(&parts[i], '=');
            if (value.empty()) {
                return nullptr;
            }
            Append(&entry->properties, FiltLibConfigAllocProp(parts[i].c_str(), value.data()));
        }
    }
    return config;
}

const char* FindDuplicate(const FiltLibFilterConfig* config) {
    const uint32_t count = FiltLibConfigCount(config);
    for (uint32_t i = 0; i < count; i++) {
        for (uint32_t j = 0; j < i; j++) {
            if (strcasecmp(config->entries[i]->name, config->entries[j]->name) == 0) {
                return config->entries[i]->name;
            }
        }
    }
    return nullptr;
}

OwnedConfig Join(OwnedConfig first, OwnedConfig second) {
    if (first == nullptr || second == nullptr) {
        return first == nullptr ? std::move(second) : std::move(first);
    }
    for (uint32_t i = 0; i < FiltLibConfigCount(second.get()); i++) {
        Append(&first->entries, second->entries[i]);
    }
    free(second->entries);
    second->entries = nullptr;
    return first;
}

// --- Policies

constexpr char capabilityNamespace[] = "urn:quellixer:storage:capability";
constexpr char schemaNamespace[] = "http://www.w3.org/2001/XMLSchema";

std::string Escaped(std::string_view text) {
    std::string escaped;
    for (const char c : text) {
        switch (c) {
            case '&':
                escaped += "&amp;";
                break;
            case '<':
                escaped += "&lt;";
                break;
            case '>':
                escaped += "&gt;";
                break;
            case '"':
                escaped += "&quot;";
                break;
            case '\'':
                escaped += "&apos;";
                break;
            default:
                escaped += c;
        }
    }
    return escaped;
}

class PolicyWriter {
public:
    void BeginFilter(std::string_view name) {
        mText += std::string("<capability><capabilityId xmlns=\"") + capabilityNamespace +
                 "\"><id>" + Escaped(name) +
                 "</id><namespace>IOFILTERS</namespace></capabilityId><constraint xmlns=\"" +
                 capabilityNamespace + "\">";
    }
    void AddProperty(std::string_view key, std::string_view value) {
        mText += "<propertyInstance><id>" + Escaped(key) + "</id><value xmlns:s1=\"" +
                 schemaNamespace + "\" xsi:type=\"s1:string\">" + Escaped(value) +
                 "</value></propertyInstance>";
    }
    void EndFilter() {
        mText += "</constraint></capability>";
    }
    char* Finish() {
        mText +=
            "<name>Rule-Set 1: IOFILTERS</name></subProfiles></constraints>"
            "<createdBy>None</createdBy><creationTime>1970-01-01T00:00:00Z</creationTime>"
            "<lastUpdatedTime>1970-01-01T00:00:00Z</lastUpdatedTime>"
            "<generationId>1</generationId><name>None</name>"
            "<profileId>Phony Profile ID</profileId></storageProfile>";
        return UtilSafeStrdup0(mText.c_str());
    }

private:
    std::string mText =
        "<?xml version=\"1.0\" encoding=\"UTF-8\"?><storageProfile xsi:type=\"StorageProfile\">"
        "<constraints><subProfiles>";
};

bool IsNameCharacter(char c) {
    return isalnum(static_cast<unsigned char>(c)) || c == '-' || c == '_';
}

}  // namespace

// --- Records

FiltLibFilterEntry* FiltLibConfigAllocFilterInfo(const char* name, const char* className,
                                                 int32_t flags) {
    auto* entry = static_cast<FiltLibFilterEntry*>(UtilSafeCalloc0(1, sizeof(FiltLibFilterEntry)));
    *entry = {
        .name = UtilSafeStrdup0(name),
        .className = UtilSafeStrdup0(className),
        .flags = flags,
        .properties = EmptyList<DULSE_DiskProperty>(),
    };
    return entry;
}

DULSE_DiskProperty* FiltLibConfigAllocProp(const char* key, const char* value) {
    auto* property =
        static_cast<DULSE_DiskProperty*>(UtilSafeCalloc0(1, sizeof(DULSE_DiskProperty)));
    *property = {.key = UtilSafeStrdup0(key), .value = UtilSafeStrdup0(value)};
    return property;
}

void FiltLib_FreeFilterConfig(FiltLibFilterConfig* config) {
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        FreeEntry(config->entries[i]);
    }
    if (config != nullptr) {
        free(config->entries);
        free(config);
    }
}

FiltLibFilterConfig* FiltLibCloneFilterConfig(const FiltLibFilterConfig* config) {
    if (config == nullptr) {
        return nullptr;
    }
    OwnedConfig copy = NewConfig();
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        const FiltLibFilterEntry* entry = config->entries[i];
        FiltLibFilterEntry* entryCopy =
            FiltLibConfigAllocFilterInfo(entry->name, entry->className, entry->flags);
        CopyProperties(entryCopy, entry->properties);
        Append(&copy->entries, entryCopy);
    }
    return copy.release();
}

uint32_t FiltLibConfigCount(const FiltLibFilterConfig* config) {
    return config == nullptr ? 0 : Count(config->entries);
}

FiltLibFilterEntry* FiltLibConfigFind(const FiltLibFilterConfig* config, const char* name,
                                      MsgList** messages) {
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        if (strcasecmp(config->entries[i]->name, name) == 0) {
            return config->entries[i];
        }
    }
    MsgList_Append(messages,
                   "@&!*@*@(msg.iofilter.config.matchName)IO Filter '%s' not found in policy.",
                   name);
    return nullptr;
}

bool FiltLib_ConfigHasDiskEncryption(const FiltLibFilterConfig* config) {
    for (uint32_t i = 0; i < FiltLibConfigCount(config); i++) {
        const char* className = config->entries[i]->className;
        if (className != nullptr && strcasecmp(className, "encryption") == 0) {
            return true;
        }
    }
    return false;
}

// --- Making configurations

DulseStatus FiltLibDiskRecreateConfig(FiltLibContext* context, int32_t flags,
                                      FiltLibFilterConfig** config) {
    OwnedConfig found;
    for (FiltLibDiskFilter* filter : context->filters) {
        if (filter == nullptr || filter->info == nullptr ||
            filter->specList != (flags == FILTLIB_ENTRY_SPEC_LIST)) {
            continue;
        }
        FiltLibFilterEntry* entry =
            FiltLibConfigAllocFilterInfo(filter->name, filter->info->filterClass, flags);
        CopyProperties(entry, FiltLibFilterProperties(filter).get());
        if (found == nullptr) {
            found = NewConfig();
        }
        Append(&found->entries, entry);
    }
    *config = found.release();
    return DULSE_SUCCESS;
}

DulseStatus FiltLib_GetFilterConfig(const char* policy, const char* specList,
                                    FiltLibContext* context, FiltLibFilterConfig** config,
                                    char** policyId, MsgList** messages) {
    if (policyId != nullptr) {
        *policyId = nullptr;
    }
    Owned<char> id;
    FiltLibFilterConfig* found = nullptr;
    OwnedConfig ofPolicy;
    if (policy != nullptr && policy[0] != '\0') {
        char* foundId = nullptr;
        const DulseStatus status = FiltLibSOAP_GetFilterConfig(policy, &found, &foundId, messages);
        if (status != DULSE_SUCCESS) {
            Log("FiltLib: FiltLibSOAP_GetFilterConfig failed: \"%s\" (%d).\n",
                FiltLib_ErrorToString(status), status);
            return status;
        }
        id.reset(foundId);
        ofPolicy.reset(FiltLibCloneFilterConfig(found));
        FiltLibSOAP_FreeFilterConfig(found);
    } else if (policy != nullptr) {
        id.reset(UtilSafeStrdup0(""));
    } else if (context != nullptr) {
        FiltLibDiskRecreateConfig(context, 0, &found);
        ofPolicy.reset(found);
    }

    OwnedConfig ofList;
    if (specList != nullptr && specList[0] != '\0') {
        ofList = ParseSpecList(specList);
        if (ofList == nullptr) {
            Log("FiltLib: FiltLibSpifSpecListToFilterConfig failed to parse \"%s\": %s (%d).\n",
                specList, FiltLib_ErrorToString(DULSE_BAD_PARAM), DULSE_BAD_PARAM);
            return DULSE_BAD_PARAM;
        }
    } else if (specList == nullptr && context != nullptr) {
        FiltLibDiskRecreateConfig(context, FILTLIB_ENTRY_SPEC_LIST, &found);
        ofList.reset(found);
    }

    OwnedConfig joined = Join(std::move(ofPolicy), std::move(ofList));
    if (const char* name = FindDuplicate(joined.get())) {
        Log("FiltLib: %s: Duplicate filter \"%s\" found in config.\n",
            "FiltLibConfigConfidenceCheck", name);
        return DULSE_BAD_PARAM;
    }
    *config = joined.release();
    if (policyId != nullptr) {
        *policyId = id.release();
    }
    return DULSE_SUCCESS;
}

// --- Texts

bool FiltLib_IsHalvexInFilterString(const char* filters, bool withPrefix) {
    const std::string_view name = withPrefix ? "spif:zandorhalvex" : "zandorhalvex";
    const std::string_view text = filters == nullptr ? "" : filters;
    for (size_t start = 0; (start = text.find(name, start)) != text.npos; start++) {
        const size_t end = start + name.size();
        if ((start == 0 || !IsNameCharacter(text[start - 1])) &&
            (end == text.size() || !IsNameCharacter(text[end]))) {
            return true;
        }
    }
    return false;
}

bool FiltLib_IsFilterPolicy(const char* policy) {
    return FiltLibSOAP_IsFilterPolicy(policy);
}

char* FiltLib_CreatePolicy(const char* filters) {
    if (filters == nullptr) {
        Log("FiltLib: IO filter string must not be NULL.\n");
        return nullptr;
    }
    PolicyWriter policy;
    for (const std::string& item : Split(filters, ',')) {
        std::vector<std::string> tokens = Split(item, ':');
        std::erase(tokens, "");
        if (tokens.empty()) {
            continue;
        }
        policy.BeginFilter(tokens[0]);
        for (size_t i = 1; i < tokens.size(); i++) {
            const std::string_view value = CutAt(&tokens[i], '=');
            policy.AddProperty(tokens[i].c_str(), value);
        }
        policy.EndFilter();
    }
    return policy.Finish();
}

char* FiltLibCreatePolicyForFilter(const char* name, DULSE_DiskProperty* const* properties) {
    PolicyWriter policy;
    policy.BeginFilter(name);
    for (uint32_t i = 0; i < Count(properties); i++) {
        if (properties[i]->key == nullptr || properties[i]->value == nullptr) {
            return nullptr;
        }
        policy.AddProperty(properties[i]->key, properties[i]->value);
    }
    policy.EndFilter();
    return policy.Finish();
}
