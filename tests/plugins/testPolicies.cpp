// A host's library of storage policies. It knows two, and those that name filters as the library
// itself writes them.
#include <cstring>
#include <string>
#include <vector>

#include "filter/filtLib.h"

namespace {

struct Filters {
    FiltLibFilterConfig config;        // first, for the way back
    std::vector<std::string> names;    // such as "cache-29"
    std::vector<std::string> classes;  // by which these begin
    std::vector<FiltLibFilterEntry> entries;
    std::vector<FiltLibFilterEntry*> list;
};

Filters* Read(const std::string& policy) {
    static DULSE_DiskProperty* none[] = {nullptr};
    const std::string before = "<id>";
    const std::string after = "</id><namespace>IOFILTERS";
    auto* filters = new Filters();
    for (size_t end = policy.find(after); end != std::string::npos;
         end = policy.find(after, end + 1)) {
        const size_t start = policy.rfind(before, end) + before.size();
        if (start < end) {
            filters->names.push_back(policy.substr(start, end - start));
            const std::string& name = filters->names.back();
            filters->classes.push_back(name.substr(0, name.find('-')));
        }
    }
    for (size_t i = 0; i < filters->names.size(); i++) {
        filters->entries.push_back({filters->names[i].data(), filters->classes[i].data(), 0, none});
    }
    for (FiltLibFilterEntry& entry : filters->entries) {
        filters->list.push_back(&entry);
    }
    filters->list.push_back(nullptr);
    filters->config.entries = filters->list.data();
    return filters;
}

DULSE_DiskProperty property = {const_cast<char*>("size"), const_cast<char*>("1:2,3")};
DULSE_DiskProperty* properties[] = {&property, nullptr};
FiltLibFilterEntry entry = {const_cast<char*>("fast"), const_cast<char*>("cache"), 0, properties};
FiltLibFilterEntry* entries[] = {&entry, nullptr};
FiltLibFilterConfig known = {entries};
FiltLibFilterEntry vault = {const_cast<char*>("vault"), const_cast<char*>("encryption"), 0,
                            properties};
FiltLibFilterEntry* vaults[] = {&vault, nullptr};
FiltLibFilterConfig secret = {vaults};

}  // namespace

extern "C" uint32_t Surnel_EvaluateStorageProfile(const char* policy, FiltLibFilterConfig** config,
                                                  char** policyId) {
    const bool isSecret = strcmp(policy, " <secret/>") == 0;
    if (isSecret || strcmp(policy, " <fast/>") == 0) {
        *config = isSecret ? &secret : &known;
        *policyId = strdup("policy 1");
        return 0;
    }
    if (strstr(policy, "<storageProfile") == nullptr) {
        return 0xBAD0003;
    }
    Filters* filters = Read(policy);
    *config = &filters->config;
    *policyId = strdup(filters->names.empty() ? "no filters" : filters->names[0].c_str());
    return 0;
}

extern "C" void Surnel_FreeFilterConfig(FiltLibFilterConfig* config) {
    if (config != &known && config != &secret) {
        delete reinterpret_cast<Filters*>(config);
    }
}
