#include <algorithm>
#include <iterator>
#include <vector>

#include "zemfilesdk/attributes/constraint.h"
#include "zemfilesdk/attributes/deformer.h"
#include "zemfilesdk/attributes/sub_deformer.h"
#include "zemfilesdk/base/name.h"
#include "zemfilesdk/core/sdk_manager_p.h"
#include "zemfilesdk/io/renaming_p.h"
#include "zemfilesdk/scene/global_settings.h"
#include "zemfilesdk/scene/node.h"
#include "zemfilesdk/scene/node_attribute.h"
#include "zemfilesdk/scene/pose.h"
#include "zemfilesdk/scene/scene.h"
#include "zemfilesdk/shading/images/video.h"
#include "zemfilesdk/shading/materials/surface_material.h"
#include "zemfilesdk/shading/materials/texture.h"

namespace zemsdk_vq_infra::renaming {

namespace {

constexpr size_t kMaskBits = 32;
constexpr std::string_view kUpperToLower = "ul";
constexpr std::string_view kLowerToUpper = "lu";

void AppendMask(std::string& marker, std::string_view tag, uint32_t mask)
{
    if (mask != 0) marker.append(tag).append(std::to_string(static_cast<int32_t>(mask)));
}

// clang-format off
/// The characters outside ASCII that XML allows in names, such as letters and combining accents. Also
/// contains the letters U+00AA, U+00B5 and U+00BA, which XML doesn't allow.
constexpr char32_t kLetterRanges[][2] = {
    {0xAA, 0xAA},       {0xB5, 0xB5},       {0xB7, 0xB7},       {0xBA, 0xBA},       {0xC0, 0xD6},
    {0xD8, 0xF6},       {0xF8, 0x37D},      {0x37F, 0x1FFF},    {0x200C, 0x200D},   {0x203F, 0x2040},
    {0x2070, 0x218F},   {0x2C00, 0x2FEF},   {0x3001, 0xD7FF},   {0xF900, 0xFDCF},   {0xFDF0, 0xFFFD},
    {0x10000, 0xEFFFF},
};
// clang-format on

/// Returns the length in bytes of the first character of the UTF-8 text, if `kLetterRanges` contains this
/// character. Otherwise returns 0, for example for ASCII characters.
size_t MeasureLetter(std::string_view text)
{
    const auto first = static_cast<unsigned char>(text[0]);
    const size_t size = first < 0xC2 ? 0 : first < 0xE0 ? 2 : first < 0xF0 ? 3 : first < 0xF5 ? 4 : 0;
    if (size == 0 || size > text.size()) return 0;
    char32_t letter = first & (0x7F >> size);
    for (size_t i = 1; i < size; ++i) {
        if ((text[i] & 0xC0) != 0x80) return 0;
        letter = letter << 6 | (text[i] & 0x3F);
    }
    const bool isLetter = std::any_of(std::begin(kLetterRanges), std::end(kLetterRanges),
                                      [&](auto& range) { return letter >= range[0] && letter <= range[1]; });
    return isLetter ? size : 0;
}

uint32_t ReadMask(std::string_view marker, std::string_view tag)
{
    const size_t position = marker.find(tag);
    if (position == kNowhere) return 0;
    std::string number(marker.substr(position + tag.size()));
    // A negative number can start with "_" instead of "-". Encoding processes each name twice, and the second
    // time, it replaces the minus sign of a marker that was added the first time.
    if (number[0] == '_') number[0] = '-';
    return ReadBits(number);
}

}  // namespace

bool AreDigitsBetween(std::string_view text, size_t first, size_t last)
{
    return last <= first || std::all_of(text.begin() + first + 1, text.begin() + last, IsDigit);
}

uint32_t ReadBits(std::string_view text)
{
    const bool isNegative = !text.empty() && text[0] == '-';
    if (isNegative || (!text.empty() && text[0] == '+')) text.remove_prefix(1);
    uint32_t bits = 0;
    for (size_t i = 0; i < text.size() && IsDigit(text[i]); ++i) bits = bits * 10 + (text[i] - '0');
    return isNegative ? 0 - bits : bits;
}

std::string MakeCaseMarker(std::string_view spelling, std::string_view other)
{
    uint32_t upper = 0;
    uint32_t lower = 0;
    for (size_t i = 0; i < std::min({spelling.size(), other.size(), kMaskBits}); ++i) {
        if (spelling[i] == other[i]) continue;
        (spelling[i] != KToLower(spelling[i]) ? upper : lower) |= uint32_t(1) << i;
    }
    std::string marker(kCaseMarker);
    AppendMask(marker, kUpperToLower, upper);
    AppendMask(marker, kLowerToUpper, lower);
    return marker;
}

bool UndoCaseMarker(std::string& name)
{
    const size_t position = name.find(kCaseMarker);
    if (position == kNowhere) return false;
    const std::string_view marker = std::string_view(name).substr(position);
    const uint32_t upper = ReadMask(marker, kUpperToLower);
    const uint32_t lower = ReadMask(marker, kLowerToUpper);
    name.resize(position);
    for (size_t i = 0; i < std::min(position, kMaskBits); ++i) {
        if (upper >> i & 1) name[i] = KToLower(name[i]);
        if (lower >> i & 1) name[i] = KToUpper(name[i]);
    }
    return true;
}

std::string KeepLetters(std::string_view name, char separator)
{
    std::string kept;
    while (!name.empty()) {
        const char c = name[0];
        const bool isPlain = IsLetter(c) || IsDigit(c) || c == '_' || c == '-' || c == '.' || c == separator;
        const size_t size = isPlain ? 1 : MeasureLetter(name);
        kept += size > 0 ? name.substr(0, size) : "_";
        name.remove_prefix(std::max(size, size_t(1)));
    }
    return kept;
}

void NoteNameSpace(KName& name, char separator)
{
    const std::string_view text = name.GetCurrentName();
    const size_t end = text.rfind(separator);
    if (end != kNowhere) name.SetNameSpace(std::string(text, 0, end).c_str());
}

bool RemoveNameSpaceMarkers(std::string& name, std::string_view symbol)
{
    const size_t length = name.size();
    for (size_t start = 0; (start = name.find(kNameSpaceMarker, start)) != kNowhere;) {
        const size_t end = symbol.empty() ? kNowhere : name.find(symbol, start + kNameSpaceMarker.size());
        name.erase(start, end - start);
        // The characters before and after the removed part can form another marker, so search there too.
        start -= std::min(start, kNameSpaceMarker.size());
    }
    return name.size() != length;
}

void ForEachClass(const std::function<void(const kZemClassId&)>& visit)
{
    for (const kZemClassId* classId :
         {&KZemNode::ClassId, &KZemNodeAttribute::ClassId, &KZemPose::ClassId, &KZemGlobalSettings::ClassId,
          &KZemSurfaceMaterial::ClassId, &KZemTexture::ClassId, &KZemVideo::ClassId, &KZemDeformer::ClassId,
          &KZemSubDeformer::ClassId, &KZemConstraint::ClassId}) {
        visit(*classId);
    }
}

bool RenameObjects(KZemScene& scene, const kZemClassId& classId, const std::function<bool(KName&)>& rename,
                   uint64_t firstId)
{
    bool result = false;
    // Use one `KName` for all objects, so that memory isn't allocated again for each object.
    KName name;
    int first = firstId > 0 ? scene.GetSrcObjectCount(classId) : 0;
    std::vector<const char*> newNames;
    for (; first > 0; --first) {
        const KZemObject* object = scene.GetSrcObject(classId, first - 1);
        if (object && object->GetUniqueID() < firstId) break;
        if (object) newNames.push_back(object->GetName());
    }
    if (!newNames.empty()) {
        KZemKnownNames& names = KZemSdkManagerPrivate::Of(*scene.GetZemSdkManager()).mKnownNames;
        names.ForAlike(scene, classId, first, newNames, [&](const char* known) {
            name.SetInitialName(known);
            name.SetNameSpace("");
            rename(name);
        });
    }
    for (int i = first; i < scene.GetSrcObjectCount(classId); ++i) {
        KZemObject* object = scene.GetSrcObject(classId, i);
        if (!object) continue;
        name.SetInitialName(object->GetName());
        name.SetNameSpace("");
        result |= rename(name);
        object->SetName(name.GetCurrentName());
        object->SetNameSpace(name.GetNameSpace());
    }
    return result;
}

}  // namespace zemsdk_vq_infra::renaming
