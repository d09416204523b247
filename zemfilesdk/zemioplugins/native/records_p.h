#pragma once

// Classes that open a record or block and close it in their destructor, and functions for the names and
// numbers in records.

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

/// Begins a record in the constructor, and ends it in the destructor. The values that are written in between
/// belong to the record.
class KWriteRecord : KScope {
public:
    KWriteRecord(KZem& file, const char* name) : KScope(file) { mFile.FieldWriteBegin(name); }
    ~KWriteRecord() { mFile.FieldWriteEnd(); }
};

/// Begins a block in the constructor, and ends it in the destructor. By default, this is the block of the
/// open record. If you pass a name, the constructor first begins a new record with this name and without
/// values.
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

/// Opens the next record with the given name, and closes it in the destructor. Converts to false if there is
/// no such record.
///
/// This loop reads all records called "Layer": `while (const KReadRecord record{file, "Layer"})`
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

/// Opens a block for reading, and closes it in the destructor. By default, this is the block of the open
/// record. If you pass a name, the constructor first opens the next record with this name. Converts to false
/// if the record or the block is missing.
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

/// Returns the name as it has to be written. Readers remove everything up to the first "::", because they
/// regard it as a prefix. So a name that contains "::" gets an additional "::" at the start.
inline KString GuardName(const char* name)
{
    return std::strstr(name, "::") ? KString("::") + name : KString(name);
}

/// A record that contains a word for an enum value. The enum value is the index of the word in `mWords`.
/// Words that aren't in `mWords` are read as 0.
template <int COUNT>
struct KWordRecord {
    const char* mName;
    /// The index of the word that is written for enum values without a word.
    int mFallback;
    const char* mWords[COUNT];

    void Write(KZem& file, int value) const
    {
        file.FieldWriteS(mName, mWords[value >= 0 && value < COUNT ? value : mFallback]);
    }

    /// Reads `value` from the next record called `mName`. If there is no such record, returns false and
    /// doesn't change `value`.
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

/// Writes a record called `name` that contains only the given numbers. Writes no record if `count` is less
/// than 1.
template <class T>
void WriteNumberRecord(KZem& file, RecordWriteForm& form, const char* name, const T* data, int count,
                       int components = 1, int stride = 0)
{
    if (count < 1) return;
    const KWriteRecord record(file, name);
    form.WriteNumbers(data, count, components, stride);
}

/// Whether a value is an array. `code` is the type of the value, from `KZem::FieldReadGetType`.
constexpr bool IsArrayCode(char code)
{
    return code >= 'a' && code <= 'z';
}

/// Reads the next `count` values of the open record, which must not be arrays.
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

/// The result of `ReadNumbers`. It can point to memory that belongs to the file object, so use it before you
/// read the next value or close the record.
template <class T>
struct KNumbers {
    const T* begin() const { return mData; }
    const T* end() const { return mData + mCount; }
    const T& operator[](int index) const { return mData[index]; }

    const T* mData = nullptr;
    int mCount = 0;
    std::unique_ptr<T[]> mSingleValues;
};

/// Reads numbers from the open record: either one array, or all remaining single values. The result is empty
/// if the elements of the array don't have the type `T`.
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

/// Copies the numbers of the open record in groups of `size` numbers, such as the coordinates of a point.
/// This needs less memory than `ReadNumbers`, which stores single values in a temporary array. Call `CopyTo`
/// before you read the next value or close the record.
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

    /// Copies all groups to `target`. `stride` is the number of values in `target` from the start of a group
    /// to the start of the next one. Call this function only once, because single values can't be read from
    /// the record again.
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
    /// Copies groups to `target`. Returns the position in `target` for the next group.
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

/// Fills the buffer with `count` numbers from the open record. If the record contains fewer numbers, the rest
/// of the buffer is filled with zeros.
template <class T>
void ReadFixedArray(KZem& file, int count, T* buffer)
{
    if (count < 1) return;
    const KNumbers<T> numbers = ReadNumbers<T>(file);
    T* const rest = std::copy_n(numbers.mData, std::min(count, numbers.mCount), buffer);
    std::fill(rest, buffer + count, T());
}

}  // namespace zemsdk_vq_infra::native
