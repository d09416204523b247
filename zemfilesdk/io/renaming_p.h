#pragma once

// What the renaming strategies share: the markers that record a clash, and the objects that they rename.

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

/// Followed by how often the name has come again.
inline constexpr std::string_view kDuplicateMarker = "_ncl1_";
/// Followed by the masks of the letters that differ in case.
inline constexpr std::string_view kCaseMarker = "_ncl2_";
/// Followed by how often the component of a name space has come again.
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

/// Whether all that lies strictly between two positions is digits; true when nothing does.
bool AreDigitsBetween(std::string_view text, size_t first, size_t last);

/// The low 32 bits of the signed decimal number that starts the text; 0 when there is none.
uint32_t ReadBits(std::string_view text);

/// The case marker for two spellings of one name: "ul" with the differing positions at which `spelling` is in
/// upper case, "lu" with the others. Only the first 32 positions are recorded.
std::string MakeCaseMarker(std::string_view spelling, std::string_view other);
/// Applies the masks of a case marker and cuts the name before it. False when there is none.
bool UndoCaseMarker(std::string& name);

/// Puts "_" for each character that is no letter of any script, no digit, and none of "_", "-", "." and the
/// separator.
std::string KeepLetters(std::string_view name, char separator);

/// Gives the name the text before its last separator as its name space, when it has a separator.
void NoteNameSpace(KName& name, char separator);

/// Takes every marker of a name space out, with what follows it up to the symbol. False when there is none.
bool RemoveNameSpaceMarkers(std::string& name, std::string_view symbol);

/// Calls `visit` for each of the classes whose objects are renamed, in their order.
void ForEachClass(const std::function<void(const kZemClassId&)>& visit);
/// Hands the name of each object of a class to `rename`, and gives the object the result and its name space.
/// True when any call answered true. Of those that were there before `firstId`, it only gets the names that
/// clash with newer ones, and they keep them.
bool RenameObjects(KZemScene& scene, const kZemClassId& classId, const std::function<bool(KName&)>& rename,
                   uint64_t firstId = 0);

}  // namespace renaming

}  // namespace zemsdk_vq_infra
