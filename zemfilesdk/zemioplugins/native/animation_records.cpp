#include <cstring>

#include "zemfilesdk/animation/anim_curve.h"
#include "zemfilesdk/animation/anim_stack.h"
#include "zemfilesdk/fileio/engine.h"
#include "zemfilesdk/zemioplugins/native/animation_records_p.h"
#include "zemfilesdk/zemioplugins/native/thumbnail_records_p.h"

namespace zemsdk_vq_infra::native {

namespace {

/// Whether the error reports damaged keys. Compares the message too, because damaged arrays have the same
/// error id.
bool ReportsDamagedKeys(const KError& error)
{
    return error.GetLastErrorID() == KZem::eFileCorrupted &&
           std::strcmp(error.GetLastErrorString(), "Corrupted animation data found and ignored.") == 0;
}

}  // namespace

void WriteAnimStack(KZem& file, KZemAnimStack& stack, RecordWriteForm& form)
{
    form.WriteProperties(stack);
    WriteEmbeddedThumbnail(file, stack.GetTakeThumbnail(), form);
}

void ReadAnimStack(KZem& file, KZemAnimStack& stack, RecordReadForm& form)
{
    form.ReadProperties(stack);
    stack.SetTakeThumbnail(ReadEmbeddedThumbnail(file, form));
}

void WriteAnimCurve(KZem& file, KZemAnimCurve& curve, RecordWriteForm& form)
{
    form.WriteProperties(curve);
    curve.Store(&file);
}

void ReadAnimCurve(KZem& file, KZemAnimCurve& curve, RecordReadForm& form)
{
    form.ReadProperties(curve);
    const KError before = file.GetError();
    curve.Retrieve(&file);
    IgnoreDamagedKeys(file, before);
}

void IgnoreDamagedKeys(KZem& file, const KError& before)
{
    if (ReportsDamagedKeys(file.GetError())) file.GetError() = before;
}

}  // namespace zemsdk_vq_infra::native
