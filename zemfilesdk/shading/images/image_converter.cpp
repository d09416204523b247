#include "zemfilesdk/shading/images/image_converter.h"

#include "zemfilesdk/base/path.h"
#include "zemfilesdk/core/class_binding.h"

namespace zemsdk_vq_infra {

KZEM_BIND_OBJECT(KZemImageConverter);

KZemImageConverter::KZemImageConverter(KZemSdkManager& manager, const char* name) : KZemObject(manager, name)
{
}

KZemImageConverter::~KZemImageConverter() = default;

KZemObject* KZemImageConverter::Clone(KZemObject* container, ECloneType type) const
{
    KZemImageConverter* clone = KZemObjectBinding<KZemImageConverter>::Clone(*this, container, type);
    if (clone && type == eReferenceClone) clone->CopyFunctionsFrom(*this);
    return clone;
}

KZemImageConverter& KZemImageConverter::operator=(const KZemImageConverter& other)
{
    if (this != &other) {
        KZemObject::operator=(other);
        CopyFunctionsFrom(other);
    }
    return *this;
}

void KZemImageConverter::CopyFunctionsFrom(const KZemImageConverter& other)
{
    mFunctions.Clear();
    for (int i = 0; i < other.mFunctions.GetCount(); ++i) {
        const char* extension = nullptr;
        const size_t function = other.mFunctions.GetFromIndex(i, &extension);
        mFunctions.Add(extension, function);
    }
}

void KZemImageConverter::RegisterConverterFunction(const char* extension, ConverterFunction function)
{
    if (extension && function && !mFunctions.Get(extension))
        mFunctions.Add(extension, reinterpret_cast<size_t>(function));
}

void KZemImageConverter::UnregisterConverterFunction(ConverterFunction function)
{
    for (int i = 0; i < mFunctions.GetCount(); ++i) {
        if (mFunctions.GetFromIndex(i) == reinterpret_cast<size_t>(function))
            return mFunctions.RemoveFromIndex(i);
    }
}

bool KZemImageConverter::Convert(int direction, KString& fileName, ImageConverterBuffer& buffer)
{
    const KString extension = ExtractFileExtension(fileName.Buffer());
    if (extension.IsEmpty()) return false;
    const auto function = reinterpret_cast<ConverterFunction>(mFunctions.Get(extension.Buffer()));
    return function && function(direction, fileName, buffer) == 0;
}

}  // namespace zemsdk_vq_infra
