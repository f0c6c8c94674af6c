#include "base/binHeap.h"

#include "base/ptrUtil.h"

namespace {

struct Heap {
    void* array;
    uint64_t count;
    uint64_t size;
    BinHeapCompareFn compare;

    void* At(uint64_t index) const {
        return PtrUtil_PtrPlusOffset(array, index, size);
    }

    // Whether element a belongs below element b.
    bool Below(uint64_t a, uint64_t b) const {
        return compare(At(a), At(b));
    }

    void SiftDown(uint64_t index) const {
        for (uint64_t child; (child = 2 * index + 1) < count; index = child) {
            if (child + 1 < count && Below(child, child + 1)) {
                child++;
            }
            if (Below(child, index)) {
                return;
            }
            PtrUtil_Swap(At(index), At(child), size);
        }
    }

    void SiftUp(uint64_t index) const {
        while (index != 0) {
            const uint64_t parent = (index - 1) / 2;
            if (!Below(parent, index)) {
                return;
            }
            PtrUtil_Swap(At(index), At(parent), size);
            index = parent;
        }
    }
};

}  // namespace

void BinHeap_Heapify(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare) {
    for (uint64_t i = count / 2; i-- > 0;) {
        Heap{array, count, size, compare}.SiftDown(i);
    }
}

void BinHeap_Push(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare) {
    if (count != 0) {
        Heap{array, count, size, compare}.SiftUp(count - 1);
    }
}

void BinHeap_Pop(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare) {
    if (count < 2) {
        return;
    }
    const Heap heap{array, count - 1, size, compare};
    PtrUtil_Swap(array, heap.At(count - 1), size);
    heap.SiftDown(0);
}

void BinHeap_RekeyTop(void* array, uint64_t count, uint64_t size, BinHeapCompareFn compare) {
    Heap{array, count, size, compare}.SiftDown(0);
}

void* BinHeap_Peek(void* array) {
    return array;
}

const void* BinHeap_PeekConst(const void* array) {
    return array;
}
