#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The error record that every class which can fail holds: the last failure as an id and a text.
///
/// The owner has an enumeration EError of its reasons and a static table with one text for each, in the same
/// order. It sets the record where an operation fails, and its own accessors pass the record on to the host.
class ZEMSDK_API KError {
public:
    /// Id 0 and no texts: such a record takes texts through SetLastErrorString only.
    KError() = default;
    /// `table` isn't copied: it outlives every record. The id starts at -1, which means no error.
    KError(const char* const* table, int count);

    void ClearLastError();

    /// The text becomes the table's; an id that the table doesn't have gives the empty text.
    void SetLastErrorID(int id);
    /// Changes the text only.
    void SetLastErrorString(const char* text);
    /// The id with a text for this one occurrence, such as one that names the file.
    void SetLastError(int id, const char* text);

    int GetLastErrorID() const { return mLastErrorID; }
    const char* GetLastErrorString() const { return mLastErrorString.Buffer(); }

    int GetErrorCount() const { return mErrorCount; }
    /// The table's text; empty for an id that the table doesn't have.
    const char* GetErrorString(int id) const;

private:
    int mLastErrorID = 0;
    int mErrorCount = 0;
    KString mLastErrorString;
    const char* const* mTable = nullptr;
};

}  // namespace zemsdk_vq_infra
