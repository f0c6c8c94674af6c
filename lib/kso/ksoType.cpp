// The types of sys-info values: known ones from the catalogue, those of modules built as the kernel
// or the cache file describes them.
#include <algorithm>

#include "kso/ksoCache.h"
#include "kso/ksoInt.h"
#include "kso/ksoKernelInt.h"
#include "platform/kernel.h"

namespace {

// --- Building

struct TypeDeleter {
    void operator()(const KSO_Type* type) const {
        KSO_ReleaseType(type);
    }
};
using OwnedType = std::unique_ptr<KSO_Type, TypeDeleter>;

class TypeBuilder {
public:
    explicit TypeBuilder(KsoTypeSource& source) : mSource(source) {}

    MLB_ReturnStatus Build(uint64_t reference, const KSO_Type** built) {
        constexpr uint32_t deepest = 32;
        *built = nullptr;
        KsoTypeSource::Type facts;
        MLB_ReturnStatus status =
            mDepth == deepest ? MLB_LIMIT_EXCEEDED : mSource.GetType(reference, &facts);
        if (status != MLB_OK) {
            return status;
        }
        OwnedType type(KsoAllocZeroed<KSO_Type>().release());
        if (type == nullptr) {
            return MLB_NO_MEMORY;
        }
        type->kind = facts.kind;
        type->size = facts.size;
        type->attribute = facts.attribute;
        mDepth++;
        status = Copy(facts.name, facts.text, &type->name, &type->text);
        if (status == MLB_OK) {
            status = AddParts(reference, facts, type.get());
        }
        mDepth--;
        if (status == MLB_OK) {
            *built = type.release();
        }
        return status;
    }

private:
    static MLB_ReturnStatus Copy(const std::string& name, const std::string& text,
                                 const char** nameCopy, const char** textCopy) {
        *nameCopy = KsoCopyText(name.c_str());
        *textCopy = text.empty() ? nullptr : KsoCopyText(text.c_str());
        return *nameCopy == nullptr || (*textCopy == nullptr && !text.empty()) ? MLB_NO_MEMORY
                                                                               : MLB_OK;
    }

    MLB_ReturnStatus AddParts(uint64_t reference, const KsoTypeSource::Type& facts,
                              KSO_Type* type) {
        switch (facts.kind) {
            case KSO_TYPE_BASIC:
                return MLB_OK;
            case KSO_TYPE_ARRAY:
                type->elementTypeId = facts.elementTypeId;
                return Build(facts.elementType, &type->elementType);
            case KSO_TYPE_STRUCT:
                return AddFields(reference, facts.count, type);
            case KSO_TYPE_ENUM:
                return AddElements(reference, facts.count, type);
            default:
                return MLB_READ_ERROR;
        }
    }

    // An array of zeros, within what one type may hold altogether.
    template <typename Part>
    MLB_ReturnStatus Allocate(uint32_t count, Part** parts) {
        constexpr uint32_t mostParts = 0x10000;
        if (count > mostParts - mParts) {
            return MLB_LIMIT_EXCEEDED;
        }
        mParts += count;
        *parts = KsoAllocZeroed<Part>(std::max(count, 1u) * sizeof(Part)).release();
        return *parts == nullptr ? MLB_NO_MEMORY : MLB_OK;
    }

    MLB_ReturnStatus AddFields(uint64_t reference, uint32_t count, KSO_Type* type) {
        KSO_Field* fields = nullptr;
        MLB_ReturnStatus status = Allocate(count, &fields);
        type->fields = fields;
        type->count = fields == nullptr ? 0 : count;
        for (uint32_t i = 0; status == MLB_OK && i < count; i++) {
            KsoTypeSource::Field facts;
            status = mSource.GetField(reference, i, &facts);
            if (status == MLB_OK) {
                fields[i].typeId = facts.typeId;
                fields[i].offset = facts.offset;
                status =
                    Copy(facts.name, facts.description, &fields[i].name, &fields[i].description);
            }
            if (status == MLB_OK) {
                status = Build(facts.type, &fields[i].type);
            }
        }
        return status;
    }

    MLB_ReturnStatus AddElements(uint64_t reference, uint32_t count, KSO_Type* type) {
        KSO_Element* elements = nullptr;
        MLB_ReturnStatus status = Allocate(count, &elements);
        type->elements = elements;
        type->count = elements == nullptr ? 0 : count;
        for (uint32_t i = 0; status == MLB_OK && i < count; i++) {
            KsoTypeSource::Element facts;
            status = mSource.GetElement(reference, i, &facts);
            if (status == MLB_OK) {
                elements[i].value = facts.value;
                status = Copy(facts.name, facts.description, &elements[i].name,
                              &elements[i].description);
            }
        }
        return status;
    }

    KsoTypeSource& mSource;
    uint32_t mDepth = 0;
    uint32_t mParts = 0;
};

// --- Asking the kernel

// A buffer for a text that the kernel writes.
struct KernelText {
    char text[ksoNameSize + 1] = {};

    KsoTextBlock block() {
        return {text, ksoNameSize};
    }
};

// Types are named by their ids.
class KernelTypes final : public KsoTypeSource {
public:
    explicit KernelTypes(int32_t module) : mModule(module) {}

    MLB_ReturnStatus GetType(uint64_t type, Type* answer) override {
        KsoTypeAnswer facts = {};
        KernelText name;
        KernelText text;
        KsoTextBlock block = text.block();
        const MLB_ReturnStatus status =
            Kernel_Syscall(KSO_SYSCALL_TYPE, mModule, type, &facts, name.text, ksoNameSize, &block);
        *answer = {.name = name.text,
                   .text = text.text,
                   .kind = facts.kind,
                   .size = facts.size,
                   .count = facts.countOrElementType,
                   .attribute = facts.attribute,
                   .elementType = facts.countOrElementType,
                   .elementTypeId = facts.countOrElementType};
        return status;
    }

    MLB_ReturnStatus GetField(uint64_t type, uint32_t index, Field* answer) override {
        KernelText name;
        KernelText description;
        KsoFieldBlock block = {name.block(), description.block()};
        const MLB_ReturnStatus status = Kernel_Syscall(KSO_SYSCALL_FIELD, mModule, type, index,
                                                       &answer->typeId, &answer->offset, &block);
        answer->name = name.text;
        answer->description = description.text;
        answer->type = answer->typeId;
        return status;
    }

    MLB_ReturnStatus GetElement(uint64_t type, uint32_t index, Element* answer) override {
        KernelText name;
        KernelText description;
        KsoElementBlock block = {ksoNameSize, description.block()};
        const MLB_ReturnStatus status = Kernel_Syscall(KSO_SYSCALL_ELEMENT, mModule, type, index,
                                                       &answer->value, name.text, &block);
        answer->name = name.text;
        answer->description = description.text;
        return status;
    }

private:
    int32_t mModule;
};

struct TypeOfNode {
    const KSO_Type* known;
    uint32_t id;
};

template <typename Select>
MLB_ReturnStatus LookupType(uint32_t node, int32_t module, const KSO_Type** type, Select select) {
    *type = nullptr;
    OwnedNodeInfo info;
    const MLB_ReturnStatus status = KsoLookupNode(node, module, &info);
    if (status != MLB_OK) {
        return status;
    }
    const TypeOfNode found = select(*info);
    *type = found.known;
    if (node < KSO_FIRST_MODULE_NODE || found.id == KSO_NO_TYPE) {
        return MLB_OK;
    }
    if (ksoCacheInUse) {
        return MLB_NOT_SUPPORTED;  // not recorded
    }
    KernelTypes kernel(module);
    return KsoBuildType(kernel, found.id, type);
}

bool IsCached(uint32_t node) {
    return node >= KSO_FIRST_MODULE_NODE && ksoCacheInUse;
}

}  // namespace

MLB_ReturnStatus KsoBuildType(KsoTypeSource& source, uint64_t type, const KSO_Type** built) {
    return TypeBuilder(source).Build(type, built);
}

MLB_ReturnStatus KSO_LookupInputType(uint32_t node, int32_t module, const KSO_Type** type) {
    return LookupType(node, module, type, [](const KSO_NodeInfo& info) {
        return TypeOfNode{info.setInputType, info.setInputTypeId};
    });
}

MLB_ReturnStatus KSO_LookupOutputTypeOfGet(uint32_t node, int32_t module, const KSO_Type** type) {
    if (IsCached(node)) {
        return KsoCache_LookupOutputType(node, module, type);
    }
    return LookupType(node, module, type, [](const KSO_NodeInfo& info) {
        return TypeOfNode{info.getOutputType, info.getOutputTypeId};
    });
}

MLB_ReturnStatus KSO_LookupOutputTypeOfSet(uint32_t node, int32_t module, const KSO_Type** type) {
    if (IsCached(node)) {
        return KsoCache_LookupOutputType(node, module, type);
    }
    return LookupType(node, module, type, [](const KSO_NodeInfo& info) {
        return TypeOfNode{info.setOutputType, info.setOutputTypeId};
    });
}

void KSO_ReleaseType(const KSO_Type* type) {
    const auto isKnown = [](const KSO_Type* t) {
        return std::less_equal<>()(ksoTypeDefsLookupTab.begin(), t) &&
               std::less<>()(t, ksoTypeDefsLookupTab.end());
    };
    if (type == nullptr || isKnown(type)) {
        return;
    }
    const KsoDeleter release;
    release(type->name);
    release(type->text);
    if (type->kind == KSO_TYPE_ARRAY) {
        KSO_ReleaseType(type->elementType);
    } else if (type->kind == KSO_TYPE_STRUCT) {
        for (uint32_t i = 0; i < type->count; i++) {
            release(type->fields[i].name);
            release(type->fields[i].description);
            KSO_ReleaseType(type->fields[i].type);
        }
        release(type->fields);
    } else if (type->kind == KSO_TYPE_ENUM) {
        for (uint32_t i = 0; i < type->count; i++) {
            release(type->elements[i].name);
            release(type->elements[i].description);
        }
        release(type->elements);
    }
    release(type);
}
