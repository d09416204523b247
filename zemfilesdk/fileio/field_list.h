// zemfilesdk/fileio/field_list.h
#pragma once

#include <cstdint>
#include <memory>

#include "zemfilesdk/base/chained_file.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

class KZemFieldList;

/// The numbers of an array value. Never null: an empty one points to a zero.
template <typename T>
struct KZemFieldArray {
    int mCount = 0;
    const T* mData = nullptr;
};

/// One record: its values as they stand in the file, converted only when they are asked for.
///
/// Texts, raw values and arrays stay good until the next such value of the same record is read, or until the
/// list is released. A value that can't be read as the type asked for gives 0, an empty text or an empty
/// array.
class ZEMSDK_API KZemFieldInstance {
public:
    int GetValueCount() const;
    /// The code of the value; for texts 'a' at the head of an array, else 'S'.
    char GetValueType(int index) const;

    int GetCurrentValue() const { return mCurrentValue; }
    int IncCurrentValue() { return ++mCurrentValue; }
    void InitCurrentValue() { mCurrentValue = 0; }

    signed char GetValueByte(int index, bool swap);
    unsigned char GetValueUByte(int index, bool swap);
    short GetValueShort(int index, bool swap);
    unsigned short GetValueUShort(int index, bool swap);
    int GetValueI(int index, bool swap);
    unsigned int GetValueUI(int index, bool swap);
    int64_t GetValueLL(int index, bool swap);
    uint64_t GetValueULL(int index, bool swap);
    float GetValueF(int index, bool swap);
    double GetValueD(int index, bool swap);
    char GetValueCH(int index, bool swap);
    const char* GetValueC(int index, bool swap);
    const void* GetValueR(int index, bool swap, int* size);

    /// `damaged`, when given, tells an array that can't be read from an empty one.
    template <typename T>
    KZemFieldArray<T> GetValueArray(int index, bool swap, KZemFieldList& list, bool* damaged = nullptr);

    /// Where the record's block begins in the file; 0 when it has none.
    int64_t GetExtensionPosition() const { return mExtensionPosition; }

private:
    friend class KZemFieldList;

    int mCurrentValue = 0;
    int64_t mExtensionPosition = 0;
};

/// All records of one name at one level, in file order.
class ZEMSDK_API KZemField {
public:
    int GetInstanceCount() const;
    KZemFieldInstance* GetInstance(int index);
    /// The record that is being read; null when all are used up.
    KZemFieldInstance* GetReadCurrent();
    void SetReadCurrent(int index);
    void IncReadCurrent();
};

/// The records of one level: the top of a section, or one record's block. Its blocks are read when they are
/// entered.
class ZEMSDK_API KZemFieldList {
public:
    /// A level that begins at `start`. Everything in it ends before `end`.
    KZemFieldList(KChainedFile* file, int64_t start, int64_t end, bool binary, bool swap);
    ~KZemFieldList();
    KZemFieldList(const KZemFieldList&) = delete;
    KZemFieldList& operator=(const KZemFieldList&) = delete;

    /// False when the records are damaged; those before the damage stay.
    bool Parse();
    /// Moves the start into the block of the first record when that has the name; `next` is where the record
    /// ends.
    bool SetPositionToFirstBlock(const char* name, int64_t& next);
    /// Where the records end, behind the null record of a binary list.
    int64_t GetEndPosition() const;

    /// Fields stand in the order of their names, without regard to ASCII case.
    int GetFieldCount() const;
    KZemField* GetField(int index);
    const char* GetFieldName(int index) const;
    KZemField* FindField(const char* name, int* index = nullptr);
    KZemField* GetCurrentField();
    void SetCurrentField(int index);
    void ResetPosition();

    /// The list of a block of one of its records. Null when it nests too deep.
    KZemFieldList* CreateChildFieldList(KZemFieldInstance& instance);
    KZemFieldList* DeleteChildFieldList();
    KZemFieldList* GetParentFieldList();

private:
    struct Private;
    std::unique_ptr<Private> mPrivate;
};

}  // namespace zemsdk_vq_infra
