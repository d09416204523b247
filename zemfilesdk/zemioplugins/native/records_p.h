#pragma once

// What every body of a record uses: scopes that close what they open, and numbers in either form.

#include <algorithm>
#include <cstring>
#include <memory>
#include <type_traits>

#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/zemioplugins/native/record_form.h"

namespace zemsdk_vq_infra::native {

class KScope {
protected:
    explicit KScope(KZem& file) : mFile(file) {}
    KScope(const KScope&) = delete;
    KScope& operator=(const KScope&) = delete;

    KZem& mFile;
};

/// A record that is being written; its values follow.
class KWriteRecord : KScope {
public:
    KWriteRecord(KZem& file, const char* name) : KScope(file) { mFile.FieldWriteBegin(name); }
    ~KWriteRecord() { mFile.FieldWriteEnd(); }
};

/// The block of the record that is being written; with a name, a record without values and its block.
class KWriteBlock : KScope {
public:
    explicit KWriteBlock(KZem& file, const char* name = nullptr) : KScope(file), mOwnsRecord(name)
    {
        if (mOwnsRecord) mFile.FieldWriteBegin(name);
        mFile.FieldWriteBlockBegin();
    }
    ~KWriteBlock()
    {
        mFile.FieldWriteBlockEnd();
        if (mOwnsRecord) mFile.FieldWriteEnd();
    }

private:
    bool mOwnsRecord;
};

/// The next record of a name; false when there is none: `while (const KReadRecord record{file, "Layer"})`.
class KReadRecord : KScope {
public:
    KReadRecord(KZem& file, const char* name) : KScope(file), mOpen(file.FieldReadBegin(name)) {}
    ~KReadRecord()
    {
        if (mOpen) mFile.FieldReadEnd();
    }
    explicit operator bool() const { return mOpen; }

private:
    bool mOpen;
};

/// The block of the open record; with a name, the next record of that name and its block. False when either
/// is missing.
class KReadBlock : KScope {
public:
    explicit KReadBlock(KZem& file, const char* name = nullptr)
        : KScope(file), mOwnsRecord(name && file.FieldReadBegin(name)),
          mOpen((!name || mOwnsRecord) && file.FieldReadBlockBegin())
    {
    }
    ~KReadBlock()
    {
        if (mOpen) mFile.FieldReadBlockEnd();
        if (mOwnsRecord) mFile.FieldReadEnd();
    }
    explicit operator bool() const { return mOpen; }

private:
    bool mOwnsRecord;
    bool mOpen;
};

/// A name without a prefix, as it is stored where readers take everything up to the first "::" for one.
inline KString GuardName(const char* name)
{
    return std::strstr(name, "::") ? KString("::") + name : KString(name);
}

/// A record whose word stands for the number of its place. A word that isn't listed is read as 0.
template <int COUNT>
struct KWordRecord {
    const char* mName;
    /// What is written for a number that has no word.
    int mFallback;
    const char* mWords[COUNT];

    void Write(KZem& file, int value) const
    {
        file.FieldWriteS(mName, mWords[value >= 0 && value < COUNT ? value : mFallback]);
    }

    /// A missing record leaves the value alone.
    template <class Enum>
    bool Read(KZem& file, Enum& value) const
    {
        const KReadRecord record(file, mName);
        if (!record) return false;
        const char* word = file.FieldReadS();
        value = Enum(0);
        for (int i = 0; i < COUNT; ++i) {
            if (std::strcmp(word, mWords[i]) == 0) value = Enum(i);
        }
        return true;
    }
};

/// A record that holds nothing but numbers; no record for a count below 1.
template <class T>
void WriteNumberRecord(KZem& file, RecordWriteForm& form, const char* name, const T* data, int count,
                       int components = 1, int stride = 0)
{
    if (count < 1) return;
    const KWriteRecord record(file, name);
    form.WriteNumbers(data, count, components, stride);
}

/// Whether a value of that type is an array.
constexpr bool IsArrayCode(char code)
{
    return code >= 'a' && code <= 'z';
}

/// The next single values of the open record.
template <class T>
void ReadSingleValues(KZem& file, T* values, int count)
{
    if constexpr (std::is_same_v<T, double>)
        file.FieldReadDn(values, unsigned(count));
    else if constexpr (std::is_same_v<T, float>)
        file.FieldReadFn(values, unsigned(count));
    else if constexpr (std::is_same_v<T, int>)
        file.FieldReadIn(values, unsigned(count));
    else
        std::generate_n(values, count, [&file] { return static_cast<T>(file.FieldReadI()); });
}

/// Numbers that were read. Those of an array are the file's: use them before the next value is read or the
/// record is closed.
template <class T>
struct KNumbers {
    const T* begin() const { return mData; }
    const T* end() const { return mData + mCount; }
    const T& operator[](int index) const { return mData[index]; }

    const T* mData = nullptr;
    int mCount = 0;
    std::unique_ptr<T[]> mSingleValues;
};

/// The numbers of the open record: one array of T, or all the single values that are left. An array of
/// another type is empty.
template <class T>
KNumbers<T> ReadNumbers(KZem& file)
{
    KNumbers<T> numbers;
    if (IsArrayCode(file.FieldReadGetType())) {
        numbers.mData = file.FieldReadArray(numbers.mCount, numbers.mData);
        return numbers;
    }
    numbers.mCount = std::max(file.FieldReadGetRemain(), 0);
    numbers.mSingleValues = std::make_unique<T[]>(size_t(numbers.mCount));
    numbers.mData = numbers.mSingleValues.get();
    ReadSingleValues(file, numbers.mSingleValues.get(), numbers.mCount);
    return numbers;
}

/// The numbers that `ReadNumbers` gives, in groups, on their way to where they stay: single values are never
/// all held beside it. Use it before the next value is read or the record is closed.
template <class T>
class KNumberGroups {
public:
    KNumberGroups(KZem& file, int size) : mFile(file), mSize(size)
    {
        if (IsArrayCode(file.FieldReadGetType())) {
            int count = 0;
            mArray = file.FieldReadArray(count, mArray);
            mCount = count / size;
        } else {
            mCount = std::max(file.FieldReadGetRemain(), 0) / size;
        }
    }

    int GetCount() const { return mCount; }

    /// Puts all groups there, once. Their starts lie `stride` numbers apart.
    template <class Target>
    void CopyTo(Target* target, int stride) const
    {
        if constexpr (std::is_same_v<T, Target>) {
            if (!mArray && stride == mSize) return ReadSingleValues(mFile, target, mCount * mSize);
        }
        if (mArray) {
            Spread(mArray, mCount, target, stride);
            return;
        }
        constexpr int kPieceSize = 1024;
        T piece[kPieceSize];
        for (int left = mCount; left > 0;) {
            const int count = std::min(left, kPieceSize / mSize);
            ReadSingleValues(mFile, piece, count * mSize);
            target = Spread(piece, count, target, stride);
            left -= count;
        }
    }

private:
    /// Returns where the next group goes.
    template <class Target>
    Target* Spread(const T* from, int count, Target* target, int stride) const
    {
        if (stride == mSize) return std::copy_n(from, count * mSize, target);
        for (int i = 0; i < count; ++i, target += stride, from += mSize) std::copy_n(from, mSize, target);
        return target;
    }

    KZem& mFile;
    int mSize;
    int mCount = 0;
    const T* mArray = nullptr;
};

/// Fills a buffer with the numbers of the open record, and with zeros where it has too few.
template <class T>
void ReadFixedArray(KZem& file, int count, T* buffer)
{
    if (count < 1) return;
    const KNumbers<T> numbers = ReadNumbers<T>(file);
    T* const rest = std::copy_n(numbers.mData, std::min(count, numbers.mCount), buffer);
    std::fill(rest, buffer + count, T());
}

}  // namespace zemsdk_vq_infra::native
