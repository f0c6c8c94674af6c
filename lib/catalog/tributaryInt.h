// Shared objects that can be taken away while threads use them.
//
// Users borrow an object without holding a lock of the container. Who removes it takes it out at
// once, then waits until all have given it back. No lock is held while waiting, so others go on; a
// thread that removes what it has borrowed itself waits for ever.
#pragma once

#include <algorithm>
#include <condition_variable>
#include <functional>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <unordered_map>
#include <vector>

#include "system/tse.h"

namespace HrbLib {

// An object and the number of its borrowers.
template <typename T>
class Tributary {
public:
    explicit Tributary(std::shared_ptr<T> value) : mValue(std::move(value)) {}

    const std::shared_ptr<T>& Value() const {
        return mValue;
    }
    void Borrow() {
        const std::lock_guard lock(mMutex);
        mBorrowers++;
    }
    void GiveBack() {
        const std::lock_guard lock(mMutex);
        if (--mBorrowers == 0) {
            mReleased.notify_all();
        }
    }
    void WaitUntilReturned() {
        std::unique_lock lock(mMutex);
        mReleased.wait(lock, [this] { return mBorrowers == 0; });
    }

private:
    const std::shared_ptr<T> mValue;
    std::mutex mMutex;
    std::condition_variable mReleased;
    size_t mBorrowers = 0;
};

template <typename Key, typename T, typename Hash = std::hash<Key>,
          typename Equal = std::equal_to<Key>>
class TributaryMap {
public:
    // Holds a borrowed object, or the reason why there is none.
    class InterfaceGuard {
    public:
        explicit InterfaceGuard(ECode code) : mCode(code) {}
        explicit InterfaceGuard(std::shared_ptr<Tributary<T>> entry)
            : mCode(ECode::Success), mEntry(std::move(entry)) {
            mEntry->Borrow();
        }
        ~InterfaceGuard() {
            if (mEntry != nullptr) {
                mEntry->GiveBack();
            }
        }
        InterfaceGuard(InterfaceGuard&& other) noexcept
            : mCode(other.mCode), mEntry(std::move(other.mEntry)) {}
        InterfaceGuard& operator=(InterfaceGuard&&) = delete;

        // Sets the pending error when there is no object.
        ECode Check() const {
            if (mEntry == nullptr) {
                tse::SetError(mCode);
            }
            return mCode;
        }
        T* operator->() const {
            return mEntry->Value().get();
        }

    private:
        ECode mCode;
        std::shared_ptr<Tributary<T>> mEntry;
    };

    // NotFound, without a pending error, when there is none.
    InterfaceGuard GetInterface(const Key& key) const {
        const std::shared_lock lock(mMutex);
        const auto entry = mEntries.find(key);
        return entry != mEntries.end() ? InterfaceGuard(entry->second)
                                       : InterfaceGuard(ECode::NotFound);
    }
    // Exists when there is one for the key already, which then stays.
    ECode Subscribe(const Key& key, std::shared_ptr<T> value) {
        const std::unique_lock lock(mMutex);
        if (mEntries.contains(key)) {
            tse::SetError(ECode::Exists);
            return ECode::Exists;
        }
        mEntries.emplace(key, std::make_shared<Tributary<T>>(std::move(value)));
        return ECode::Success;
    }
    // A missing key is fine.
    void Unsubscribe(const Key& key) {
        std::unique_lock lock(mMutex);
        const auto node = mEntries.extract(key);
        lock.unlock();
        if (!node.empty()) {
            node.mapped()->WaitUntilReturned();
        }
    }
    bool Has(const Key& key) const {
        const std::shared_lock lock(mMutex);
        return mEntries.contains(key);
    }
    std::vector<Key> Keys() const {
        const std::shared_lock lock(mMutex);
        std::vector<Key> keys;
        for (const auto& [key, entry] : mEntries) {
            keys.push_back(key);
        }
        return keys;
    }

private:
    mutable std::shared_mutex mMutex;
    std::unordered_map<Key, std::shared_ptr<Tributary<T>>, Hash, Equal> mEntries;
};

template <typename T>
class TributaryArray {
public:
    // Calls the function for all objects, in the order of their subscription, until one fails.
    ECode Dispatch(const std::function<ECode(const std::shared_ptr<T>&)>& call) {
        std::vector<std::shared_ptr<Tributary<T>>> entries;
        {
            const std::lock_guard lock(mMutex);
            entries = mEntries;
            for (const auto& entry : entries) {
                entry->Borrow();
            }
        }
        ECode result = ECode::Success;
        for (const auto& entry : entries) {
            if (result == ECode::Success) {
                result = call(entry->Value());
            }
            entry->GiveBack();
        }
        return result;
    }
    // Exists for an object that is there already.
    ECode Subscribe(const std::shared_ptr<T>& value) {
        const std::lock_guard lock(mMutex);
        if (Find(value) != mEntries.end()) {
            tse::SetError(ECode::Exists);
            return ECode::Exists;
        }
        mEntries.push_back(std::make_shared<Tributary<T>>(value));
        return ECode::Success;
    }
    ECode Unsubscribe(const std::shared_ptr<T>& value) {
        std::unique_lock lock(mMutex);
        const auto place = Find(value);
        if (place == mEntries.end()) {
            tse::SetError(ECode::NotFound);
            return ECode::NotFound;
        }
        const std::shared_ptr<Tributary<T>> entry = *place;
        mEntries.erase(place);
        lock.unlock();
        entry->WaitUntilReturned();
        return ECode::Success;
    }

private:
    auto Find(const std::shared_ptr<T>& value) {
        return std::ranges::find_if(mEntries,
                                    [&](const auto& entry) { return entry->Value() == value; });
    }

    std::mutex mMutex;
    std::vector<std::shared_ptr<Tributary<T>>> mEntries;
};

}  // namespace HrbLib
