#pragma once

#include "zemfilesdk/base/set.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image_converter_buffer.h"

namespace zemsdk_vq_infra {

/// A host's functions that let pictures in its own formats travel as TIFF inside a scene file. The native
/// formats try the manager's converters in the order of their creation.
class ZEMSDK_API KZemImageConverter : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemImageConverter);

public:
    enum EDirection : int {
        /// When a scene is written.
        eFileToBuffer = 0,
        /// When a scene is read.
        eBufferToFile = 1,
    };

    /// Answers 0 for success. It may change the name.
    using ConverterFunction = int (*)(int direction, KString& fileName, ImageConverterBuffer& buffer);

    /// The extension comes without its point, in any case. The first function for it stays.
    void RegisterConverterFunction(const char* extension, ConverterFunction function);
    /// Takes the function off one extension, the first in the alphabet.
    void UnregisterConverterFunction(ConverterFunction function);

    /// False when the file's extension has no function, or that fails.
    bool Convert(int direction, KString& fileName, ImageConverterBuffer& buffer);

    /// A clone of either type has a table of its own, with the same functions.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemImageConverter& operator=(const KZemImageConverter& other);

private:
    void CopyFunctionsFrom(const KZemImageConverter& other);

    KCharPtrSet mFunctions;
};

}  // namespace zemsdk_vq_infra
