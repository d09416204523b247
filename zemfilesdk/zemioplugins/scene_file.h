#pragma once

#include <cstdio>

#include "zemfilesdk/export.h"
#include "zemfilesdk/scene/scene.h"

namespace zemsdk_vq_infra {

class KZemReader;
class KZemWriter;

// How the readers and writers of foreign formats come by the scene and the file of a call. What fails is in
// the error of the reader or writer.

/// The scene that a `Read` or `Write` got. Null for no document, for one of another kind, and without a file.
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

/// Opens a text file to read it; null when it can't be opened.
ZEMSDK_API FILE* KZemOpenSceneFile(KZemReader& reader, const char* name);

/// Begins a text file, and makes its folder where there is none; null when it can't be written.
ZEMSDK_API FILE* KZemCreateSceneFile(KZemWriter& writer, const char* name);

/// Closes what a writer has written and sets `file` to null. False when not all of it is stored.
ZEMSDK_API bool KZemCloseSceneFile(KZemWriter& writer, FILE*& file);

}  // namespace zemsdk_vq_infra
