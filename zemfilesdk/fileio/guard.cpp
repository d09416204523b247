// Passwords, checksums, encryption keys and creation stamps of files.

#include <algorithm>
#include <climits>
#include <cstdio>
#include <cstring>
#include <random>

#include "zemfilesdk/base/crc_file.h"
#include "zemfilesdk/base/number_text.h"
#include "zemfilesdk/fileio/engine_p.h"

// Don't change any constant in this file: existing scenes could no longer be opened.

namespace zemsdk_vq_infra {

namespace {

constexpr int kKeyBlockSize = 160;
constexpr int kKeyOffset = 72;

constexpr char kPasswordRecord[] = "NodeId";
constexpr char kOldPasswordRecord[] = "Param2a";
/// The number of values that a byte of a scrambled password can have. 0 isn't possible, because the password
/// is stored as a zero-terminated string.
constexpr int kTextBytes = 255;
constexpr unsigned char kPasswordShifts[] = {0x71, 0x08, 0x93, 0xC1, 0xD9, 0x03, 0xA1, 0xCF,
                                             0xFE, 0x69, 0xC1, 0xDB, 0xD1, 0x4B, 0xB9, 0x90};

constexpr uint32_t kFileIdSeed = 0xE89127A6;
constexpr uint32_t kStampSeed = 0x968910A3;

/// Scrambles 16 bytes with numbers that are calculated from the creation time and the seed. Another call with
/// the same time and seed restores the bytes.
void Scramble(const KString& time, uint32_t seed, char* bytes)
{
    constexpr uint32_t kPrime = 16777619;
    uint32_t state = seed;
    for (int i = 0; i < kZemStampSize; ++i) {
        for (size_t k = 0; k < time.GetLen(); ++k) {
            state = (state ^ static_cast<unsigned char>(time.Buffer()[k])) * kPrime;
        }
        state ^= state >> 15;
        bytes[i] = char(static_cast<unsigned char>(bytes[i]) ^ (state >> 24));
    }
}

int GetPasswordShift(size_t index, int previous)
{
    return kPasswordShifts[index % sizeof(kPasswordShifts)] + previous;
}

}  // namespace

KString KZemEnginePrivate::EncryptPasswordV1(const char* password)
{
    KString stored = password;
    int previous = 0;
    for (size_t i = 0; i < stored.GetLen(); ++i) {
        const int letter = static_cast<unsigned char>(stored[int(i)]) - 1;
        previous = (letter + GetPasswordShift(i, previous)) % kTextBytes;
        stored[int(i)] = char(previous + 1);
    }
    return stored;
}

KString KZemEnginePrivate::DecryptPasswordV1(const char* stored)
{
    KString password = stored;
    int previous = 0;
    for (size_t i = 0; i < password.GetLen(); ++i) {
        const int scrambled = static_cast<unsigned char>(password[int(i)]) - 1;
        const int letter = (scrambled - GetPasswordShift(i, previous) + 3 * kTextBytes) % kTextBytes;
        previous = scrambled;
        password[int(i)] = char(letter + 1);
    }
    return password;
}

bool KZem::WritePassword(const char* password)
{
    KZemEnginePrivate& engine = *mPrivate;
    const bool isWriting = engine.mCurrentSection >= 0 && engine.mSectionMode == eSectionWriting;
    if (engine.mPasswordProtected || !engine.mBinary || !password || !isWriting || engine.mLevel > 0) {
        return false;
    }
    engine.mStoredPassword = KZemEnginePrivate::EncryptPasswordV1(password);
    FieldWriteC(kPasswordRecord, engine.mStoredPassword);
    engine.mPasswordProtected = GetLastErrorID() == eNoError;
    return engine.mPasswordProtected;
}

void KZemEnginePrivate::BinaryReadSectionPassword()
{
    mPasswordProtected = false;
    mStoredPassword.Empty();
    for (const char* name : {kPasswordRecord, kOldPasswordRecord}) {
        if (!mEngine.FieldReadBegin(name) || mEngine.FieldReadGetRemain() < 1) continue;
        mStoredPassword = mEngine.FieldReadC();
        mPasswordProtected = true;
        return;
    }
}

bool KZem::CheckPassword(const char* password)
{
    KZemEnginePrivate& engine = *mPrivate;
    if (engine.mPasswordProtected && engine.DecryptPasswordV1(engine.mStoredPassword) == password) {
        engine.mPasswordProtected = false;
    }
    return !engine.mPasswordProtected;
}

bool KZem::CheckCRC()
{
    KZemEnginePrivate& engine = *mPrivate;
    const bool isOpen = engine.mFile && engine.mFile->IsOpened();
    if (!isOpen || engine.mOpenMode == KZemEnginePrivate::eOpenCreated || !engine.mEncrypted) return true;
    if (KCrcFile(0, engine.mBaseFile.get(), KChainedFile::eRead, false).CheckCrc()) return true;
    engine.Fail(eWrongCrc);
    return false;
}

void KZemEnginePrivate::WriteEncryptionKey(char* key)
{
    char block[kKeyBlockSize];
    std::random_device random;
    for (char& byte : block) byte = char(random());
    std::memcpy(key, block + kKeyOffset, kZemKeySize);
    Write(block, sizeof(block));
}

bool KZemEnginePrivate::ReadEncryptionKey(char* key)
{
    char block[kKeyBlockSize];
    if (mFile->Read(block, sizeof(block)) != sizeof(block)) return false;
    std::memcpy(key, block + kKeyOffset, kZemKeySize);
    return true;
}

void KZemEnginePrivate::CreateFileId(char* fileId) const
{
    const KString time = GetMangledCreationTime();
    std::memcpy(fileId, time.Buffer(), kZemStampSize);
    Scramble(time, kFileIdSeed, fileId);
}

void KZemEnginePrivate::CreateSourceCheck(char* stamp) const
{
    const KString time = GetMangledCreationTime();
    std::memcpy(stamp, time.Buffer(), kZemStampSize);
    Scramble(time, kStampSeed, stamp);
}

bool KZemEnginePrivate::TestSourceCheck(const char* stamp, const char* fileId) const
{
    const KString time = GetMangledCreationTime();
    char first[kZemStampSize], second[kZemStampSize];
    std::memcpy(first, stamp, kZemStampSize);
    std::memcpy(second, fileId, kZemStampSize);
    Scramble(time, kStampSeed, first);
    Scramble(time, kFileIdSeed, second);
    return std::memcmp(first, second, kZemStampSize) == 0;
}

KString KZemEnginePrivate::GetCreationTime() const
{
    const kLocalTime& time = mCreationTime;
    char text[96];
    std::snprintf(text, sizeof(text), "%04d-%02d-%02d %02d:%02d:%02d:%03d", time.mYear, time.mMonth,
                  time.mDay, time.mHour, time.mMinute, time.mSecond, time.mMillisecond);
    return text;
}

void KZemEnginePrivate::SetCreationTime(const char* text)
{
    mCreationTime = kLocalTime();
    kLocalTime& time = mCreationTime;
    for (int32_t* part : {&time.mYear, &time.mMonth, &time.mDay, &time.mHour, &time.mMinute, &time.mSecond,
                          &time.mMillisecond}) {
        const char* end = text;
        *part = int32_t(std::clamp<int64_t>(ParseInt64(text, 10, &end), INT_MIN, INT_MAX));
        if (end == text || *end == 0) return;
        text = end + 1;
    }
}

/// Returns the creation time as a string of digits. It has at least 17 characters, so `kZemStampSize` bytes
/// can be copied from it.
KString KZemEnginePrivate::GetMangledCreationTime() const
{
    const kLocalTime& time = mCreationTime;
    char text[96];
    std::snprintf(text, sizeof(text), "%04d%02d%02d%02d%02d%02d%03d", time.mYear, time.mMonth, time.mDay,
                  time.mHour, time.mMinute, time.mSecond, time.mMillisecond);
    return text;
}

}  // namespace zemsdk_vq_infra
