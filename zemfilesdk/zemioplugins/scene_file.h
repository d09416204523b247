#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

class KZemReader;
class KZemWriter;

// Scenes and text files of foreign formats. If these functions fail, they set the error of the reader or
// writer.

/// Returns `document` as a scene. Returns null and sets the error of `caller` if the document is null or
/// isn't a scene, or if `isFileOpen` is false. Readers and writers call this function at the start of `Read`
/// and `Write`.
template <class ReaderOrWriter>
KZemScene* KZemFindScene(ReaderOrWriter& caller, KZemDocument* document, bool isFileOpen)
{
    KZemScene* scene = KZemCheckedCast<KZemScene>(document);
    if (scene && isFileOpen) return scene;
    caller.GetError().SetLastErrorID(!document ? ReaderOrWriter::eInvalidDocumentHandle
                                     : !scene  ? ReaderOrWriter::eDocumentNotSupported
                                               : ReaderOrWriter::eFileNotOpened);
    return nullptr;
}

/// Opens a text file for reading. Returns null if this fails.
ZEMSDK_API FILE* KZemOpenSceneFile(KZemReader& reader, const char* name);

/// Creates a text file, or empties an existing one. Also creates its folder if necessary. Returns null if
/// this fails.
ZEMSDK_API FILE* KZemCreateSceneFile(KZemWriter& writer, const char* name);

/// Closes the file of a writer and sets `file` to null. Returns false if some data couldn't be written.
ZEMSDK_API bool KZemCloseSceneFile(KZemWriter& writer, FILE*& file);

}  // namespace zemsdk_vq_infra
