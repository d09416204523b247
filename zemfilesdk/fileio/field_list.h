#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemFieldList;
struct KZemFieldListPrivate;

/// The elements of an array in a record. `mData` is never null: in an empty array, it points to a single 0.
template <typename T>
struct KZemFieldArray {
    int mCount = 0;
    const T* mData = &kZero;

private:
    inline static const T kZero{};
};

/// A record of a native file.
///
/// The functions from `GetValueByte` to `GetValueR` return one value of the record, converted to the
/// requested type. They return 0, null or an empty string if the value is missing or can't be converted.
///
/// Strings, raw values and arrays are valid until the next string, raw value or array of the same record is
/// read. They also become invalid when the field list of the record is destroyed or reads another block.
///
/// If `swap` is true, the functions reverse the bytes of the numbers that they read from a binary file. This
/// is necessary if the byte order of the file differs from that of the computer. In ASCII files, `swap` has
/// no effect.
class ZEMSDK_API KZemFieldInstance {
public:
    int GetValueCount() const { return int(mValueCount); }
    /// Returns the type code of a value, such as `I` for an `int`. In ASCII files, arrays have the code `a`,
    /// and all other values have `S`. Returns `S` if there is no value with this index.
    char GetValueType(int index) const;

    /// Returns the index of the value that `KZem` reads next.
    int GetCurrentValue() const { return mCurrentValue; }
    int IncCurrentValue() { return ++mCurrentValue; }
    void SkipValues(int count) { mCurrentValue += count; }
    void InitCurrentValue() { mCurrentValue = 0; }

    /// The functions from `GetValueByte` to `GetValueULL` return an integer. If a binary file contains an
    /// integer of another size, a smaller one is sign-extended, and a larger one loses its high bytes. Binary
    /// values of other types aren't converted: the functions return their first stored bytes as an integer.
    signed char GetValueByte(int index, bool swap);
    unsigned char GetValueUByte(int index, bool swap);
    short GetValueShort(int index, bool swap);
    unsigned short GetValueUShort(int index, bool swap);
    int GetValueI(int index, bool swap);
    unsigned int GetValueUI(int index, bool swap);
    int64_t GetValueLL(int index, bool swap);
    uint64_t GetValueULL(int index, bool swap);
    /// `GetValueF` and `GetValueD` return a floating-point number. In binary files, they return 0 for
    /// integers. They also return 0 for numbers that are almost 0: those whose absolute value is less than
    /// twice the smallest normal number of the return type.
    float GetValueF(int index, bool swap);
    double GetValueD(int index, bool swap);
    char GetValueCH(int index, bool swap);
    /// Reads `count` consecutive values, starting at `index`. `T` can be `int`, `float` or `double`. The
    /// results are the same as those of `GetValueI`, `GetValueF` or `GetValueD`.
    template <typename T>
    void GetValues(int index, bool swap, T* values, uint32_t count);
    /// `GetValueC` returns a string. `GetValueR` returns raw bytes, and `*size` receives their number. Both
    /// functions set `*lost` to true if an existing value can't be read because of a file error or a lack of
    /// memory. Otherwise, they don't change `*lost`.
    char* GetValueC(int index, bool swap, bool* lost = nullptr);
    void* GetValueR(int index, bool swap, int* size, bool* lost = nullptr);

    /// Returns the array at `index`. The result is empty if the value isn't an array, or if the elements of a
    /// binary array don't have the size of `T`. If the array can't be read, for example because it is
    /// damaged, the result is empty too, and `*damaged` becomes true. In all other cases, `*damaged` becomes
    /// false. `T` can be any element type of the `GetValueArray...` functions below.
    template <typename T>
    KZemFieldArray<T> GetValueArray(int index, bool swap, bool* damaged = nullptr);
    /// Returns the array at `index`. The last argument only selects the element type. The field list is
    /// ignored.
    template <typename T>
    KZemFieldArray<T> GetValueArray(int index, bool swap, KZemFieldList&, const T*)
    {
        return GetValueArray<T>(index, swap);
    }
    /// The `GetValueArray...` functions return the array at `index`. Their names specify the element type.
    /// `list` is ignored.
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

    /// Returns the position of the record's block in the file, or 0 if the record has no block.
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
    /// The values of the record. In binary files, they have the format that `KZemStoredValue` describes. In
    /// ASCII files, they are zero-terminated strings.
    const char* mValues = nullptr;
    /// A buffer with the last string, raw value or array that was converted.
    char* mScratch = nullptr;
    int64_t mExtensionPosition = 0;
    int64_t mBlockEnd = 0;
    uint32_t mValueCount = 0;
    uint32_t mValuesSize = 0;
    uint32_t mScratchSize = 0;
    int mCurrentValue = 0;
    /// The index of the last value that was looked up, and its offset in `mValues`. The next search starts
    /// there, because values are usually read in order.
    mutable int mFoundValue = 0;
    mutable uint32_t mFoundOffset = 0;
};

/// All records with the same name in a field list, in the order of the file.
class ZEMSDK_API KZemField {
public:
    const char* GetName() const { return mName; }
    int GetInstanceCount() const { return int(mInstanceCount); }
    /// Returns a record, or null if the index is out of range.
    KZemFieldInstance* GetInstance(int index);
    /// Returns the record that `SetCurrent` has selected, or null if its index is out of range. After
    /// parsing, the last record is selected.
    KZemFieldInstance* GetCurrent() { return GetInstance(mCurrent); }
    void SetCurrent(int index) { mCurrent = index; }
    /// Returns the next record to read, or null if all records have been read.
    KZemFieldInstance* GetReadCurrent() { return GetInstance(mReadCurrent); }
    void SetReadCurrent(int index) { mReadCurrent = index; }
    void IncReadCurrent() { ++mReadCurrent; }
    void ResetPosition() { mCurrent = mReadCurrent = 0; }

private:
    friend struct KZemFieldListPrivate;

    /// A piece of memory for several records. Each new piece has room for twice as many records as the
    /// previous one. Existing records are never moved, so pointers to them stay valid.
    struct Block;

    const char* mName = "";
    uint32_t mNameLength = 0;
    uint32_t mNameHash = 0;
    Block* mLastBlock = nullptr;
    uint32_t mInstanceCount = 0;
    int mCurrent = -1;
    int mReadCurrent = 0;
};

/// The records at the top level of a section, or the records in the block of another record.
///
/// The list reads nested blocks and large values from the file only when they are needed. So the file must
/// stay open and unchanged while the list is in use.
class ZEMSDK_API KZemFieldList {
public:
    /// Creates a list for the section between the file positions `start` and `end`. `end` can be greater than
    /// the size of the file. Call `Parse` to read the records.
    KZemFieldList(KChainedFile* file, int64_t start, int64_t end, bool binary, bool swap);
    /// Creates a list for the section between `start` and the end of the file. `buffer` is ignored.
    KZemFieldList(KChainedFile* file, int64_t start, bool binary, bool swap, char* buffer);
    ~KZemFieldList();
    KZemFieldList(const KZemFieldList&) = delete;
    KZemFieldList& operator=(const KZemFieldList&) = delete;

    /// Reads the records of the list. Returns false if binary records are damaged, if the file can't be read
    /// completely, or if there isn't enough memory. The list then contains the records before the error. If
    /// the file isn't open, returns true, and the list is empty.
    bool Parse();
    /// Whether an ASCII list is damaged. This is the case if its text ends inside a block, a string or an
    /// unfinished record, or if more text follows a closing brace that has no opening brace. `Parse` returns
    /// true for such a list, and reads its records anyway.
    ///
    /// Also returns true if a part of the file couldn't be read, or if `SetPositionToFirstBlock` has found a
    /// damaged block. All other damage in binary lists is reported only by `Parse`, which then returns false.
    bool IsDamaged() const;
    /// Enters the block of the first record if the record is called `name`. `Parse` then reads the records in
    /// this block. Returns false if the first record has another name or no block.
    ///
    /// If a binary list enters the block, `next` receives the file position after the record. If a null
    /// record follows (a header of zeros, which marks the end of a list), `next` receives the position after
    /// the null record instead. `next` doesn't change if the list is an ASCII list, or if the function
    /// returns false.
    ///
    /// The function also returns false if a binary block extends past the end of the file, if reading the
    /// file fails, or if there isn't enough memory. In these cases, `IsDamaged` returns true.
    bool SetPositionToFirstBlock(const char* name, int64_t& next);
    /// Returns the file position after the parsed records. If a binary list ends with a null record, the
    /// position is after the null record.
    int64_t GetEndPosition() const;

    /// Returns the number of fields. Records whose names differ only in the case of ASCII letters belong to
    /// the same field. The fields are sorted by name, also ignoring case.
    int GetFieldCount() const;
    /// Returns a field, or null if the index is out of range.
    KZemField* GetField(int index);
    /// Returns the name of a field, or an empty string if the index is out of range.
    const char* GetFieldName(int index) const;
    /// Returns the field called `name`, ignoring the case of ASCII letters. Returns null if there is no such
    /// field. `*index` receives the index of the field, or -1.
    KZemField* FindField(const char* name, int* index = nullptr);
    KZemField* GetCurrentField();
    void SetCurrentField(int index);
    /// Prepares the list for reading its records again from the start. Records of nested blocks become
    /// invalid.
    void ResetPosition();

    /// Returns a child list for the block of `instance`, which must be a record of this list. Call `Parse` to
    /// read the block. Each list reuses a single child list, so the records from an earlier call become
    /// invalid. Returns null if the record has no block or is nested too deeply.
    KZemFieldList* CreateChildFieldList(const KZemFieldInstance& instance);
    /// Returns a child list for the block that begins at the file position `start`. Returns null if no record
    /// of this list has such a block, or if the block is nested too deeply.
    KZemFieldList* CreateChildFieldList(int64_t start);
    /// Releases the records of the child list that `CreateChildFieldList` has returned. Returns this list.
    KZemFieldList* DeleteChildFieldList();
    KZemFieldList* GetParentFieldList();

private:
    friend struct KZemFieldListPrivate;

    std::unique_ptr<KZemFieldListPrivate> mPrivate;
};

}  // namespace zemsdk_vq_infra
