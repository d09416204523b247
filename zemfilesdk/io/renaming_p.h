#pragma once

// Functions and constants that the renaming strategies share.

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "zemfilesdk/base/string.h"

namespace zemsdk_vq_infra {

class KName;
class KZemScene;
class kZemClassId;

namespace renaming {

/// Added to repeated names, followed by a number: the second "Box" becomes "Box_ncl1_1".
inline constexpr std::string_view kDuplicateMarker = "_ncl1_";
/// Added to names that differ from an earlier name only in case, followed by bit masks of the characters that
/// differ: if the name "Abc" exists already, "aBC" becomes "Abc_ncl2_ul1lu6". See `MakeCaseMarker`.
inline constexpr std::string_view kCaseMarker = "_ncl2_";
/// Added to a component of a name space if an unrelated branch of the tree already uses this component.
/// Followed by a number: "rig:hand" becomes "rig_NSclash1:hand".
inline constexpr std::string_view kNameSpaceMarker = "_NSclash";

inline constexpr size_t kNowhere = std::string_view::npos;

constexpr bool IsDigit(char c)
{
    return c >= '0' && c <= '9';
}

constexpr bool IsLetter(char c)
{
    return KToLower(c) != KToUpper(c);
}

/// Whether there are only digits between the characters at `first` and `last`. Also true if there is nothing
/// between them.
bool AreDigitsBetween(std::string_view text, size_t first, size_t last);

/// Returns the low 32 bits of the signed decimal number at the start of the text, or 0 if there is none.
uint32_t ReadBits(std::string_view text);

/// Returns the case marker for `other`, a name that differs from `spelling` only in case. After "ul", the
/// marker contains a bit mask of the differing characters that are upper case in `spelling`. After "lu", it
/// contains a mask of those that are lower case in `spelling`. Masks that would be 0 are left out. Characters
/// after the first 32 are ignored.
std::string MakeCaseMarker(std::string_view spelling, std::string_view other);
/// Removes the case marker from a name, and restores the case that the marker describes. Returns false if the
/// name has no case marker.
bool UndoCaseMarker(std::string& name);

/// Keeps letters of all scripts, digits, "_", "-", "." and the separator. Replaces each byte of other
/// characters with "_".
std::string KeepLetters(std::string_view name, char separator);

/// Sets the name space of `name` to the part of the name before the last separator. Does nothing if the name
/// contains no separator.
void NoteNameSpace(KName& name, char separator);

/// Removes each `kNameSpaceMarker` from a name, together with the characters up to the next `symbol` or the
/// end of the name. Returns false if the name contains no marker.
bool RemoveNameSpaceMarkers(std::string& name, std::string_view symbol);

/// Calls `visit` for each class whose objects are renamed.
void ForEachClass(const std::function<void(const kZemClassId&)>& visit);
/// Passes the name of each object of a class to `rename`, and gives the object the new name and name space.
/// Returns whether `rename` returned true for any of these objects.
///
/// Objects with an id below `firstId` keep their names. But `rename` is first called for those of their names
/// that could clash with names of newer objects. The results are ignored: these calls only let `rename`
/// register the names as used, so that it can give newer objects different names.
bool RenameObjects(KZemScene& scene, const kZemClassId& classId, const std::function<bool(KName&)>& rename,
                   uint64_t firstId = 0);

}  // namespace renaming

}  // namespace zemsdk_vq_infra
