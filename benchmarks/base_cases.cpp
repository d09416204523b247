// Compares containers, streams and transforms with those of the standard library, zlib and Eigen.

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include <Eigen/Geometry>
#include <zlib.h>

#include "benchmarks/cases.h"
#include "zemfilesdk/base/array.h"
#include "zemfilesdk/base/crc_file.h"
#include "zemfilesdk/base/encrypted_file.h"
#include "zemfilesdk/base/set.h"
#include "zemfilesdk/base/text_file.h"
#include "zemfilesdk/math/affine_matrix.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

namespace {

// Each round starts with a new array, so growing from empty to a million items is measured 100
// times.
KWork AddToArray()
{
    return Repeat(100, [] {
        KArrayTemplate<int> array;
        for (int i = 0; i < 1'000'000; ++i) array.Add(i);
        Use(array.GetArray()[0]);
    });
}

KWork AddToVector()
{
    return Repeat(100, [] {
        std::vector<int> vector;
        for (int i = 0; i < 1'000'000; ++i) vector.push_back(i);
        Use(vector[0]);
    });
}

// Sets.

using Entries = std::vector<std::pair<size_t, size_t>>;

// The pair (key, 0) sorts before or equal to every entry with that key, so the binary search stops
// at the first of them. Returns 0 if the key is missing.
size_t Find(const Entries& entries, size_t key)
{
    const auto entry = std::lower_bound(entries.begin(), entries.end(), std::make_pair(key, size_t(0)));
    return entry != entries.end() && entry->first == key ? entry->second : 0;
}

/// Looks up keys among `count` entries. The order of the keys is random, so that the processor can't predict
/// it.
template <typename Get>
KWork LookUp(int count, Get (*makeGet)(const Entries&))
{
    // The fixed seed gives the case and its reference the same entries and lookups, although they
    // run in separate processes.
    std::mt19937_64 random(1);
    Entries entries;
    // Values start at 1, so they differ from the 0 that `Find` returns for a missing key.
    for (int i = 0; i < count; ++i) entries.emplace_back(random(), i + 1);
    std::sort(entries.begin(), entries.end());
    std::vector<size_t> keys(100'000);
    // Keys are drawn from the entries, so every lookup searches for a key that exists.
    for (size_t& key : keys) key = entries[random() % entries.size()].first;
    return Repeat(50, [keys, get = makeGet(entries)] {
        size_t sum = 0;
        for (const size_t key : keys) sum += get(key);
        Use(sum);
    });
}

auto GetFromSet(const Entries& entries)
{
    // The returned function outlives this call, so the set is on the heap and is never freed.
    KSet* set = new KSet;
    for (const auto& [key, value] : entries) set->Add(key, value);
    return [set](size_t key) { return set->Get(key); };
}

auto GetFromVector(const Entries& entries)
{
    // Captures a copy, because the entries of `LookUp` are gone when the work runs.
    return [entries](size_t key) { return Find(entries, key); };
}

/// Adds keys in ascending order, and looks up a key after each addition. This is fast because `KSet` inserts
/// each key at its sorted position. Sorting all entries for each lookup would be slow.
KWork AddAndGetFromSet()
{
    return Repeat(20, [] {
        KSet set;
        size_t sum = 0;
        for (size_t key = 1; key <= 30'000; ++key) {
            set.Add(key, key);
            // The key looked up has already been added: 1 for key 1, 2 for key 3, and 15,001 for
            // key 30,000.
            sum += set.Get(key / 2 + 1);
        }
        Use(sum);
    });
}

KWork AddAndGetFromVector()
{
    return Repeat(20, [] {
        Entries entries;
        size_t sum = 0;
        for (size_t key = 1; key <= 30'000; ++key) {
            // Ascending keys always belong at the end, so the insertion moves no entries.
            entries.insert(std::lower_bound(entries.begin(), entries.end(), std::make_pair(key, size_t(0))),
                           {key, key});
            sum += Find(entries, key / 2 + 1);
        }
        Use(sum);
    });
}

// Streams.

constexpr const char* kText = "text";

/// Writes a text file of 40 MB, and returns `read` as the work to measure. `lineLength` is the average length
/// of the lines.
KWork OnText(size_t lineLength, void (*read)())
{
    std::string content;
    for (size_t i = 0; content.size() < 40'000'000; ++i) {
        // The remainder varies the length. For 10, lines have 5 to 14 characters: 5 + 0 = 5 for
        // the first and 5 + 9 = 14 for the second. For 200, they have 100 to 299.
        content.append(lineLength / 2 + i * 7919 % lineLength, 'x');
        content += '\n';
    }
    // This is part of the preparation, so writing the file isn't measured.
    Require(platform::ReplaceFile(kText, content), "no text");
    return read;
}

void ReadWithGetline()
{
    FILE* stream = std::fopen(kText, "r");
    // With a null pointer and size 0, getline allocates the buffer itself. It then reuses the
    // buffer and enlarges it when needed, so one free after the loop is enough.
    char* line = nullptr;
    size_t size = 0;
    while (getline(&line, &size, stream) > 0) Use(*line);
    std::free(line);
    std::fclose(stream);
}

void ReadWithFile()
{
    KFile file;
    file.Open(kText, kFileRead, true);
    // The longest line that `OnText` writes here has 299 characters and a line break, so each line
    // fits into the buffer.
    char line[4096];
    while (file.ReadString(line, sizeof line)) Use(*line);
}

void ReadWithTextFile()
{
    KTextFile file("", " \t\n", "#", true, false);
    // The loop uses a line right after `Open`, and calls `NextLine` only for the following ones.
    for (bool more = file.Open(kText, "r"); more; more = file.NextLine()) Use(*static_cast<char*>(file));
}

KCase Lines(const char* name, size_t length, void (*read)(), double limit)
{
    // Both sides write the same text, because they get the same length. Only the reader differs.
    return {name, limit, [=] { return OnText(length, read); },
            [=] { return OnText(length, ReadWithGetline); }};
}

KWork Checksum(bool withZlib)
{
    auto* data = new std::vector<unsigned char>(128 << 20, 'x');
    auto* file = new KCrcFile;
    file->Open(data->data(), data->size(), false);
    if (!withZlib) return [file] { Use(file->CheckCrc()); };
    return [file] {
        std::vector<unsigned char> run(64 * 1024);
        // crc32 continues from the checksum passed to it, so the 64 KB pieces add up to the
        // checksum of all 128 MB. The start value is 0.
        uLong crc = 0;
        file->SetPosition(0);
        while (const uint64_t count = file->Read(run.data(), run.size())) crc = crc32(crc, run.data(), count);
        Use(crc);
    };
}

/// Encrypts or decrypts 32 MB, with `pieceSize` bytes in each call.
KWork Cipher(bool isWriting, size_t pieceSize)
{
    auto* stored = new std::vector<char>(32 << 20, 'x');
    auto* plain = new std::vector<char>(stored->size(), 'x');
    auto* file = new KEncryptedFile("0123456789abcdef", 0, nullptr, KChainedFile::eClosed, true);
    file->Open(stored->data(), stored->size(), false);
    return [=] {
        // `pieceSize` must divide 32 MB, or the last call would reach beyond the buffer. A size of
        // 8 makes 4,194,304 calls, and 32 << 20 makes one. The position isn't reset here, so the
        // work is meant to run once per preparation.
        for (size_t done = 0; done < plain->size(); done += pieceSize) {
            if (isWriting) {
                file->Write(plain->data() + done, pieceSize);
            } else {
                file->Read(plain->data() + done, pieceSize);
            }
        }
    };
}

// Transforms.

constexpr size_t kTransforms = 1000;
constexpr int kRounds = 3000;

std::vector<KZemVector4> MakeAngles()
{
    std::mt19937 random(1);
    std::uniform_real_distribution<> angle(-170, 170);
    std::vector<KZemVector4> result;
    // Halving the middle angle keeps it within 85 degrees of zero. Near 90 degrees, the other two
    // angles could no longer be told apart when they are calculated back from a matrix.
    for (size_t i = 0; i < kTransforms; ++i)
        result.emplace_back(angle(random), angle(random) / 2, angle(random));
    return result;
}

template <typename Matrix>
std::vector<Matrix> MakeTransforms()
{
    std::vector<Matrix> result;
    for (const KZemVector4& angles : MakeAngles()) {
        KZemXMatrix matrix(KZemVector4(1, 2, 3), angles, KZemVector4(1, 2, 3));
        // Both types are built from the same `KZemXMatrix`, so the two sides calculate with the
        // same transforms. For Eigen, the map views the numbers in place, and the new element
        // copies them.
        if constexpr (std::is_same_v<Matrix, KZemXMatrix>) {
            result.push_back(matrix);
        } else {
            result.emplace_back(Eigen::Map<const Eigen::Matrix4d>(matrix));
        }
    }
    return result;
}

template <typename Matrix>
KWork Multiply()
{
    // `out` is filled only to have the right size. The lambda is mutable because it overwrites
    // these captured elements.
    return Repeat(kRounds, [in = MakeTransforms<Matrix>(), out = MakeTransforms<Matrix>()]() mutable {
        // Each product needs a predecessor, so a round has 999 products and out[0] keeps its
        // initial value.
        for (size_t i = 1; i < kTransforms; ++i) out[i] = in[i - 1] * in[i];
        Use(out[0]);
    });
}

template <typename Matrix>
KWork Invert()
{
    return Repeat(kRounds, [in = MakeTransforms<Matrix>(), out = MakeTransforms<Matrix>()]() mutable {
        for (size_t i = 0; i < kTransforms; ++i) {
            // The two libraries spell the method differently, so the branch has to be chosen at
            // compile time.
            if constexpr (std::is_same_v<Matrix, KZemXMatrix>) {
                out[i] = in[i].Inverse();
            } else {
                out[i] = in[i].inverse();
            }
        }
        Use(out[0]);
    });
}

KWork TurnAnglesAround()
{
    // Converts angles to a matrix and back. The input stays unchanged, so each of the 3000 rounds
    // does the same work.
    return Repeat(kRounds, [angles = MakeAngles()] {
        for (const KZemVector4& turn : angles) {
            KgeRMatrix matrix;
            KZemVector4 back;
            KgeEulerXYZToMatrix(matrix, turn.x, turn.y, turn.z);
            KgeMatrixToEulerXYZ(back, matrix);
            Use(back);
        }
    });
}

KWork TurnAnglesAroundWithEigen()
{
    return Repeat(kRounds, [angles = MakeAngles()] {
        for (const KZemVector4& turn : angles) {
            // Maps the first three numbers of the vector, and converts them to radians, which
            // AngleAxisd expects.
            const Eigen::Vector3d radians = Eigen::Map<const Eigen::Vector3d>(turn) * kKgeRadians;
            // The rightmost factor acts first, so this turns around X, then Y, then Z.
            const Eigen::Matrix3d matrix = (Eigen::AngleAxisd(radians.z(), Eigen::Vector3d::UnitZ()) *
                                            Eigen::AngleAxisd(radians.y(), Eigen::Vector3d::UnitY()) *
                                            Eigen::AngleAxisd(radians.x(), Eigen::Vector3d::UnitX()))
                                               .toRotationMatrix();
            // The axes 2, 1, 0 match the product above, so the angles come back in the order Z, Y,
            // X, the reverse of `turn`. Only the time counts, so they aren't reordered.
            const Eigen::Vector3d back = matrix.eulerAngles(2, 1, 0) * kKgeDegrees;
            Use(back);
        }
    });
}

// The number in each row is the limit for the ratio of times. For the ciphers it is 1: a single
// call for 32 MB may not take longer than calls with 8 bytes each.
const KCases kCases({
    {"array/add, to std::vector", 1.5, AddToArray, AddToVector},
    {"set/get of 20, to a sorted vector", 1.5, [] { return LookUp(20, GetFromSet); },
     [] { return LookUp(20, GetFromVector); }},
    {"set/get of 30,000, to a sorted vector", 1.5, [] { return LookUp(30'000, GetFromSet); },
     [] { return LookUp(30'000, GetFromVector); }},
    {"set/add and get, to a sorted vector", 1.5, AddAndGetFromSet, AddAndGetFromVector},
    Lines("file/short lines, to getline", 10, ReadWithFile, 2),
    Lines("file/long lines, to getline", 200, ReadWithFile, 2),
    Lines("file/short lines of a text file, to getline", 10, ReadWithTextFile, 3),
    Lines("file/long lines of a text file, to getline", 200, ReadWithTextFile, 3),
    {"file/checksum, to zlib", 1.5, [] { return Checksum(false); }, [] { return Checksum(true); }},
    {"file/decipher at once, to small reads", 1, [] { return Cipher(false, 32 << 20); },
     [] { return Cipher(false, 8); }},
    {"file/encipher at once, to small writes", 1, [] { return Cipher(true, 32 << 20); },
     [] { return Cipher(true, 8); }},
    {"transform/product, to Eigen", 2, Multiply<KZemXMatrix>, Multiply<Eigen::Affine3d>},
    {"transform/inverse, to Eigen", 2, Invert<KZemXMatrix>, Invert<Eigen::Affine3d>},
    {"transform/angles there and back, to Eigen", 2, TurnAnglesAround, TurnAnglesAroundWithEigen},
});

}  // namespace
