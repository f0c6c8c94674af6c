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

// Counts the users of something, and waits for them.
class Borrowers {
public:
    void Add() {
        const std::lock_guard lock(mMutex);
        mCount++;
    }
    void Remove() {
        const std::lock_guard lock(mMutex);
        if (--mCount == 0) {
            mReleased.notify_all();
        }
    }
    void WaitUntilNone() {
        std::unique_lock lock(mMutex);
        mReleased.wait(lock, [this] { return mCount == 0; });
    }

private:
    std::mutex mMutex;
    std::condition_variable mReleased;
    size_t mCount = 0;
};

class Borrowing {
public:
    explicit Borrowing(Borrowers& borrowers) : mBorrowers(borrowers) {
        mBorrowers.Add();
    }
    ~Borrowing() {
        mBorrowers.Remove();
    }
    Borrowing(const Borrowing&) = delete;
    Borrowing& operator=(const Borrowing&) = delete;

private:
    Borrowers& mBorrowers;
};

template <typename T>
struct Tributary {
    explicit Tributary(std::shared_ptr<T> object) : value(std::move(object)) {}

    const std::shared_ptr<T> value;
    Borrowers borrowers;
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
            mEntry->borrowers.Add();
        }
        ~InterfaceGuard() {
            if (mEntry != nullptr) {
                mEntry->borrowers.Remove();
            }
        }
        InterfaceGuard(InterfaceGuard&& other) noexcept
            : mCode(other.mCode), mEntry(std::move(other.mEntry)) {}
        InterfaceGuard& operator=(InterfaceGuard&&) = delete;

        explicit operator bool() const {
            return mEntry != nullptr;
        }
        // Sets the pending error when there is no object.
        ECode Check() const {
            if (mEntry == nullptr) {
                tse::SetError(mCode);
            }
            return mCode;
        }
        T* operator->() const {
            return mEntry->value.get();
        }
        T& operator*() const {
            return *mEntry->value;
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
            node.mapped()->borrowers.WaitUntilNone();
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
                entry->borrowers.Add();
            }
        }
        ECode result = ECode::Success;
        for (const auto& entry : entries) {
            if (result == ECode::Success) {
                result = call(entry->value);
            }
            entry->borrowers.Remove();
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
        entry->borrowers.WaitUntilNone();
        return ECode::Success;
    }

private:
    auto Find(const std::shared_ptr<T>& value) {
        return std::ranges::find_if(mEntries,
                                    [&](const auto& entry) { return entry->value == value; });
    }

    std::mutex mMutex;
    std::vector<std::shared_ptr<Tributary<T>>> mEntries;
};

}  // namespace HrbLib
