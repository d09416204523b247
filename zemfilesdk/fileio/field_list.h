#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemFieldList;
struct KZemFieldListPrivate;

/// The numbers of an array value. Never null: an empty one points to a zero.
template <typename T>
struct KZemFieldArray {
    int mCount = 0;
    const T* mData = &kZero;

private:
    inline static const T kZero{};
};

/// One record: its values as they stand in the file, converted only when they are asked for.
///
/// Texts, raw values and arrays stay good until the next such value of the same record is read, or until the
/// list is released. A value that can't be read as the type asked for gives 0, an empty text or an empty
/// array.
class ZEMSDK_API KZemFieldInstance {
public:
    int GetValueCount() const { return int(mValueCount); }
    /// The code of the value; for texts 'a' at the head of an array, else 'S'.
    char GetValueType(int index) const;

    int GetCurrentValue() const { return mCurrentValue; }
    int IncCurrentValue() { return ++mCurrentValue; }
    void SkipValues(int count) { mCurrentValue += count; }
    void InitCurrentValue() { mCurrentValue = 0; }

    /// Integers are read in the width that they were stored in, with their sign, and then widened or cut.
    signed char GetValueByte(int index, bool swap);
    unsigned char GetValueUByte(int index, bool swap);
    short GetValueShort(int index, bool swap);
    unsigned short GetValueUShort(int index, bool swap);
    int GetValueI(int index, bool swap);
    unsigned int GetValueUI(int index, bool swap);
    int64_t GetValueLL(int index, bool swap);
    uint64_t GetValueULL(int index, bool swap);
    /// Numbers too small to be stored with full precision are 0.
    float GetValueF(int index, bool swap);
    double GetValueD(int index, bool swap);
    char GetValueCH(int index, bool swap);
    /// As many values, from that one on, as `GetValueI`, `GetValueF` and `GetValueD` give them.
    template <typename T>
    void GetValues(int index, bool swap, T* values, uint32_t count);
    /// `lost`, when given, becomes true when the file or the memory fails to deliver a value that is there.
    char* GetValueC(int index, bool swap, bool* lost = nullptr);
    void* GetValueR(int index, bool swap, int* size, bool* lost = nullptr);

    /// `damaged`, when given, tells an array that can't be read from an empty one. For the eleven types of
    /// array values.
    template <typename T>
    KZemFieldArray<T> GetValueArray(int index, bool swap, bool* damaged = nullptr);
    /// The same by the type of the last argument, or by name. The record knows its list.
    template <typename T>
    KZemFieldArray<T> GetValueArray(int index, bool swap, KZemFieldList&, const T*)
    {
        return GetValueArray<T>(index, swap);
    }
    KZemFieldArray<signed char> GetValueArraySBytes(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<unsigned char> GetValueArrayBytes(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<bool> GetValueArrayB(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<short> GetValueArrayShort(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<unsigned short> GetValueArrayUShort(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<int> GetValueArrayI(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<unsigned int> GetValueArrayUI(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<float> GetValueArrayF(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<double> GetValueArrayD(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<int64_t> GetValueArrayLL(int index, bool swap, KZemFieldList& list);
    KZemFieldArray<uint64_t> GetValueArrayULL(int index, bool swap, KZemFieldList& list);

    /// Where the record's block begins in the file; 0 when it has none.
    int64_t GetExtensionPosition() const { return mExtensionPosition; }

private:
    friend class KZemFieldList;
    friend struct KZemFieldListPrivate;

    struct Value;
    bool IsText() const;
    Value FindValue(int index) const;
    const char* FindText(int index) const;
    template <typename T>
    T GetInteger(int index, bool swap) const;
    double GetNumber(int index, bool swap) const;
    template <typename T>
    bool ReadBinaryArray(int index, bool swap, KZemFieldArray<T>& array);
    template <typename T>
    bool ReadTextArray(int index, KZemFieldArray<T>& array);
    char* GetScratch(uint64_t size);
    char* CopyPayload(const Value& value, uint64_t size, bool* lost);

    KZemFieldListPrivate* mList = nullptr;
    /// Binary: the value list of the file. ASCII: the texts, each with its zero byte.
    const char* mValues = nullptr;
    /// What the last text, raw value or array was converted into.
    char* mScratch = nullptr;
    int64_t mExtensionPosition = 0;
    int64_t mBlockEnd = 0;
    uint32_t mValueCount = 0;
    uint32_t mValuesSize = 0;
    uint32_t mScratchSize = 0;
    int mCurrentValue = 0;
    /// The value found last and its place: values are mostly read one after the other.
    mutable int mFoundValue = 0;
    mutable uint32_t mFoundOffset = 0;
};

/// All records of one name at one level, in file order.
class ZEMSDK_API KZemField {
public:
    const char* GetName() const { return mName; }
    int GetInstanceCount() const { return int(mInstanceCount); }
    /// Null outside the records.
    KZemFieldInstance* GetInstance(int index);
    /// After parsing, the last record. Null outside the records.
    KZemFieldInstance* GetCurrent() { return GetInstance(mCurrent); }
    void SetCurrent(int index) { mCurrent = index; }
    /// The record that is being read; null when all are used up.
    KZemFieldInstance* GetReadCurrent() { return GetInstance(mReadCurrent); }
    void SetReadCurrent(int index) { mReadCurrent = index; }
    void IncReadCurrent() { ++mReadCurrent; }
    void ResetPosition() { mCurrent = mReadCurrent = 0; }

private:
    friend struct KZemFieldListPrivate;

    /// Records lie in blocks that double in size, so that none ever moves.
    struct Block;

    const char* mName = "";
    uint32_t mNameLength = 0;
    uint32_t mNameHash = 0;
    Block* mLastBlock = nullptr;
    uint32_t mInstanceCount = 0;
    int mCurrent = -1;
    int mReadCurrent = 0;
};

/// The records of one level: the top of a section, or one record's block. Its blocks are read when they are
/// entered, and large values when they are asked for, so the file stays open and unchanged as long as the
/// list is in use.
class ZEMSDK_API KZemFieldList {
public:
    /// The records of a section that begins at `start`. Everything in it ends before `end`, or before the end
    /// of the file when that comes first.
    KZemFieldList(KChainedFile* file, int64_t start, int64_t end, bool binary, bool swap);
    /// The same up to the end of the file. A list finds its own memory: `buffer` stays unused.
    KZemFieldList(KChainedFile* file, int64_t start, bool binary, bool swap, char* buffer);
    ~KZemFieldList();
    KZemFieldList(const KZemFieldList&) = delete;
    KZemFieldList& operator=(const KZemFieldList&) = delete;

    /// False when the records are damaged; those before the damage stay. A file that is not open gives an
    /// empty list.
    bool Parse();
    /// Whether the text of an ASCII list ends inside a block or an unfinished record, or goes on behind the
    /// end of the list. What it holds is read all the same. Also whether anything couldn't be read.
    bool IsDamaged() const;
    /// Moves the list into the block of its first record when that has the name, before parsing. `next` is
    /// where the file goes on behind the record, and behind a null record that follows it; an ASCII list
    /// leaves it alone. A binary block that ends behind the file is not entered: the list is damaged. So it
    /// is when nobody can tell whether the block is there, because the file can't be read or memory is short.
    bool SetPositionToFirstBlock(const char* name, int64_t& next);
    /// Where the parsed records end, behind the null record of a binary list.
    int64_t GetEndPosition() const;

    /// Fields stand in the order of their names, without regard to ASCII case.
    int GetFieldCount() const;
    /// Null outside the fields.
    KZemField* GetField(int index);
    /// Empty outside the fields.
    const char* GetFieldName(int index) const;
    /// The index is -1 when there is no such field.
    KZemField* FindField(const char* name, int* index = nullptr);
    KZemField* GetCurrentField();
    void SetCurrentField(int index);
    /// Back to the first record of every field, and out of the block that was entered.
    void ResetPosition();

    /// The list of the block of one of its records, yet to be parsed. It takes the place of the one before.
    /// Null when the record has no block or nests too deep.
    KZemFieldList* CreateChildFieldList(const KZemFieldInstance& instance);
    /// The same for the record whose block begins there.
    KZemFieldList* CreateChildFieldList(int64_t start);
    /// Returns this list.
    KZemFieldList* DeleteChildFieldList();
    KZemFieldList* GetParentFieldList();

private:
    friend struct KZemFieldListPrivate;

    std::unique_ptr<KZemFieldListPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
