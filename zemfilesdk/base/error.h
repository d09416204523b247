#pragma once

#include "zemfilesdk/base/string.h"
#include "zemfilesdk/export.h"

namespace zemsdk_vq_infra {

/// The last error of an object, as an id and a message.
///
/// A class with an error record of this type defines an enumeration `EError` with the ids, and a static table
/// with a message for each id. The class also provides functions that return the error to the host.
class ZEMSDK_API KError {
public:
    /// Creates a record with the id 0 and without a table of messages.
    KError() = default;
    /// Creates a record without an error: its id is -1. `table` contains `count` messages. The table must
    /// exist as long as the record, because it isn't copied.
    KError(const char* const* table, int count);

    void ClearLastError();

    /// Sets the id, and the message that the table contains for it. If the table doesn't contain the id, the
    /// message is empty.
    void SetLastErrorID(int id);
    /// Sets the message, and keeps the id.
    void SetLastErrorString(const char* text);
    /// Sets the id and your own message instead of the one in the table, for example to include the name of a
    /// file.
    void SetLastError(int id, const char* text);

    int GetLastErrorID() const { return mLastErrorID; }
    const char* GetLastErrorString() const { return mLastErrorString.Buffer(); }

    int GetErrorCount() const { return mErrorCount; }
    /// Returns the message that the table contains for an id, or an empty string if there is none.
    const char* GetErrorString(int id) const;

private:
    int mLastErrorID = 0;
    int mErrorCount = 0;
    KString mLastErrorString;
    const char* const* mTable = nullptr;
};

}  // namespace zemsdk_vq_infra
