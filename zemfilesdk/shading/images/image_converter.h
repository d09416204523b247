#pragma once

#include "zemfilesdk/base/set.h"
#include "zemfilesdk/core/object.h"
#include "zemfilesdk/export.h"
#include "zemfilesdk/shading/images/image_converter_buffer.h"

namespace zemsdk_vq_infra {

/// Converts images between a format of the host and TIFF, so that scene files can embed them.
///
/// The host registers functions that read and write its format. When the library writes a native file with
/// embedded media, it uses these functions to read each image into an `ImageConverterBuffer`, and embeds the
/// pixels as TIFF. When the library reads the file again, it uses them to convert the pixels back to the
/// host's format.
///
/// If an SDK manager contains several converters, the library tries them in the order of their creation.
class ZEMSDK_API KZemImageConverter : public KZemObject {
    KZEM_DECLARE_OBJECT(KZemImageConverter);

public:
    enum EDirection : int {
        /// Reads the file into the buffer. Used when a scene is written.
        eFileToBuffer = 0,
        /// Writes the content of the buffer to a file. Used when a scene is read. The function is then called
        /// with a `fileName` that ends in ".tif" or ".tiff", so register it for these extensions too.
        eBufferToFile = 1,
    };

    /// Converts an image in the given `EDirection`. Returns 0 on success. Can change `fileName`, for example
    /// to the name of the file that it has written.
    using ConverterFunction = int (*)(int direction, KString& fileName, ImageConverterBuffer& buffer);

    /// Registers a function for files with this extension, such as "tga". Case is ignored. Does nothing if
    /// the extension already has a function.
    void RegisterConverterFunction(const char* extension, ConverterFunction function);
    /// Unregisters the function for one extension only. If the function is registered for several extensions,
    /// this is the extension that comes first in alphabetical order.
    void UnregisterConverterFunction(ConverterFunction function);

    /// Calls the function that is registered for the extension of `fileName`. Returns false if the extension
    /// has no function, or if the function fails.
    bool Convert(int direction, KString& fileName, ImageConverterBuffer& buffer);

    /// Creates a clone. It gets its own copy of the registered functions, even if `type` is
    /// `eReferenceClone`. Registering or removing functions in the original later doesn't affect the clone.
    KZemObject* Clone(KZemObject* container, ECloneType type) const override;

protected:
    KZemImageConverter& operator=(const KZemImageConverter& other);

private:
    void CopyFunctionsFrom(const KZemImageConverter& other);

    KCharPtrSet mFunctions;
};

}  // namespace zemsdk_vq_infra
