// Writes the beginning and the end of records and blocks.

#include "zemfilesdk/fileio/engine_p.h"
#include "zemfilesdk/fileio/record_names_p.h"

namespace zemsdk_vq_infra {

void KZemEnginePrivate::WriteUInt32(uint32_t value)
{
    char bytes[sizeof value];
    PutNumber(bytes, value);
    Write(bytes, sizeof bytes);
}

void KZemEnginePrivate::BinaryWriteFieldHead(std::string_view name)
{
    BinaryPatchFieldHeader(mWindow.GetPosition());
    if (name.size() >= 2 && name.front() == '"' && name.back() == '"') name = name.substr(1, name.size() - 2);
    if (name.size() > kZemMaxRecordName) {
        Fail(KZem::eInvalidData, "Begin Field error : Field name too long");
        return;
    }
    mLevels[mLevel] = {mWindow.GetPosition(), 0, 0};
    char head[kZemRecordHeadSize] = {};
    head[kZemRecordHeadSize - 1] = char(name.size());
    Write(head, sizeof head);
    Write(name.data(), name.size());
}

void KZemEnginePrivate::BinaryPatchFieldHeader(int64_t end)
{
    const KZemRecordLevel& level = mLevels[mLevel];
    if (!mBinary || level.mStart == 0) return;
    char head[3 * sizeof(uint32_t)];
    PutNumber(head, uint32_t(end));
    PutNumber(head + 4, level.mValueCount);
    PutNumber(head + 8, level.mValueListLength);
    mWindow.Patch(level.mStart, head, sizeof head);
}

void KZemEnginePrivate::BinaryWriteBlockEnd()
{
    if (!mBinary || !CanWrite()) return;
    BinaryPatchFieldHeader(mWindow.GetPosition());
    mLevels[mLevel] = {};
    const char nullRecord[kZemRecordHeadSize] = {};
    Write(nullRecord, sizeof nullRecord);
    CheckWritten();
}

bool KZemEnginePrivate::CheckFieldOpened()
{
    if (mValueCounter != 0) return true;
    Fail(KZem::eInvalidData, "Write field error : Field not opened");
    return false;
}

void KZem::FieldWriteBegin(const char* name)
{
    KZemEnginePrivate& engine = *mPrivate;
    if (!engine.CanWrite()) return;
    if (engine.mValueCounter != 0) engine.Fail(eInvalidData, "Begin Field error last field not closed");
    engine.mValueCounter = 1;
    if (engine.mBinary) {
        engine.BinaryWriteFieldHead(name ? name : "");
    } else {
        engine.ASCIIWriteFieldName(name);
    }
    engine.mValuesStart = engine.mWindow.GetPosition();
    engine.mContinuationIndent = engine.mLevel * engine.mLevel + 4;
    engine.mCurrentColumn = engine.mContinuationIndent;
    engine.CheckWritten();
}

void KZem::FieldWriteEnd()
{
    KZemEnginePrivate& engine = *mPrivate;
    if (!engine.CanWrite()) return;
    engine.ASCIICheckValues();
    engine.mValueCounter = 0;
    if (!engine.mBinary) engine.WriteText("\n");
    engine.CheckWritten();
}

void KZem::FieldWriteBlockBegin()
{
    KZemEnginePrivate& engine = *mPrivate;
    if (!engine.CanWrite()) return;
    engine.CheckFieldOpened();
    if (engine.mLevel + 1 == kZemMaxRecordLevels) {
        engine.Fail(eInvalidData, "Write field error : Too many nested blocks");
        return;
    }
    engine.ASCIICheckValues();
    engine.mValueCounter = 0;
    engine.mLevels[++engine.mLevel] = {};
    if (!engine.mBinary) engine.WriteText(" {\n");
    engine.CheckWritten();
}

void KZem::FieldWriteBlockBegin(const char*) {}

void KZem::FieldWriteBlockEnd()
{
    KZemEnginePrivate& engine = *mPrivate;
    if (!engine.CanWrite()) return;
    if (engine.mLevel == 0) {
        engine.Fail(eInvalidData, "Write field error : Block not opened");
        return;
    }
    engine.BinaryWriteBlockEnd();
    --engine.mLevel;
    if (!engine.mBinary) {
        engine.mValueCounter = 0;
        engine.ASCIIWriteIndent();
        engine.WriteText("}");
    }
    engine.CheckWritten();
}

void KZem::FieldWriteObjectBegin(const char* objectType, const char* name, const char* subType)
{
    FieldWriteBegin(objectType);
    FieldWriteC(name);
    FieldWriteBlockBegin();
    if (subType) FieldWriteC("Type", subType);
}

void KZem::FieldWriteObjectEnd()
{
    FieldWriteBlockEnd();
    FieldWriteEnd();
}

}  // namespace zemsdk_vq_infra
