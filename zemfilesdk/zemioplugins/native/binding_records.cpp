#include <algorithm>
#include <unordered_set>

#include "zemfilesdk/attributes/cache.h"
#include "zemfilesdk/base/zem_path.h"
#include "zemfilesdk/shading/binding/binding_table_base.h"
#include "zemfilesdk/shading/materials/layered_texture.h"
#include "zemfilesdk/zemioplugins/native/binding_records_p.h"
#include "zemfilesdk/zemioplugins/native/records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

constexpr int kVersion = 100;
constexpr bool kAsSource = true;
constexpr bool kAsDestination = false;

}  // namespace

void WriteSimpleObject(KZem& file, KZemObject& object, RecordWriteForm& form)
{
    file.FieldWriteI("Version", kVersion);
    form.WriteProperties(object);
}

void ReadCache(KZem& file, KZemCache& cache, RecordReadForm& form)
{
    form.ReadProperties(cache);
    KZemTypedProperty<KString> absolute = cache.FindProperty(KZemCache::CacheFileAbsolutePathPropertyName);
    const KString relative = KZemGet<KString>(cache.FindProperty(KZemCache::CacheFilePropertyName));
    if (relative.IsEmpty() || (!KZemIsRelativePath(absolute.Get()) && KZemFileExist(absolute.Get()))) return;
    // If the scene is read from memory, there is no folder to which the path could be relative.
    if (KZemIsRelativePath(relative) && file.GetSourceFile().IsEmpty()) return;

    const KString candidate = KZemCleanPath(KZemFullPath(file.GetFullPath(relative)));
    if (KZemFileExist(candidate)) absolute.Set(candidate);
}

void WriteBindingTable(KZem& file, KZemBindingTableBase& table, RecordWriteForm& form)
{
    WriteSimpleObject(file, table, form);
    for (size_t i = 0; i < table.GetEntryCount(); ++i) {
        const KZemBindingTableEntry& entry = table.GetEntry(i);
        const KWriteRecord record(file, "Entry");
        file.FieldWriteS(entry.GetSource());
        file.FieldWriteS(entry.GetEntryType(kAsSource));
        file.FieldWriteS(entry.GetDestination());
        file.FieldWriteS(entry.GetEntryType(kAsDestination));
    }
}

void ReadBindingTable(KZem& file, KZemBindingTableBase& table, RecordReadForm& form)
{
    form.ReadProperties(table);
    table.RemoveAllEntries();
    const auto readText = [&file] { return file.FieldReadGetRemain() > 0 ? file.FieldReadS() : ""; };
    while (const KReadRecord record{file, "Entry"}) {
        KZemBindingTableEntry& entry = table.AddNewEntry();
        entry.SetSource(readText());
        entry.SetEntryType(readText(), kAsSource);
        entry.SetDestination(readText());
        entry.SetEntryType(readText(), kAsDestination);
    }
}

void WriteLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordWriteForm& form)
{
    file.FieldWriteI("LayeredTexture", kVersion);
    form.WriteProperties(texture);
    const KWriteRecord record(file, "BlendModes");
    // If an input texture is an asset of the host, a temporary object replaces it while the scene is written.
    // Such an object isn't a texture, but the file must still contain a blend mode for it.
    const int count = std::max(texture.GetSrcObjectCount(KZemTexture::ClassId),
                               std::min(texture.GetSrcObjectCount(), texture.GetBlendModes().GetCount()));
    std::unordered_set<const KZemObject*> written;
    for (int i = 0; i < count; ++i) {
        // If an input texture is connected several times, write only one mode for it. Readers connect it only
        // once, and would assign the second mode to the next input texture.
        const KZemObject* input = texture.GetSrcObject(KZemTexture::ClassId, i);
        if (input && !written.insert(input).second) continue;
        KZemLayeredTexture::EBlendMode mode = KZemLayeredTexture::eTranslucent;
        texture.GetTextureBlendMode(i, mode);
        file.FieldWriteI(mode);
    }
}

void ReadLayeredTexture(KZem& file, KZemLayeredTexture& texture, RecordReadForm& form)
{
    KArrayTemplate<KZemLayeredTexture::EBlendMode> modes;
    if (const KReadRecord record{file, "BlendModes"}) {
        for (const int number : ReadNumbers<int>(file)) {
            const bool isKnown = number >= 0 && number <= KZemLayeredTexture::eModulate2;
            modes.Add(isKnown ? KZemLayeredTexture::EBlendMode(number) : KZemLayeredTexture::eTranslucent);
        }
    }
    texture.SetBlendModes(modes);
    form.ReadProperties(texture);
}

}  // namespace zemsdk_vq_infra::native
