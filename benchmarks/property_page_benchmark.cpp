// Reading a value by its handle, at most 20 times as long as a look-up in a hash map, and walking the
// properties of all objects of a class: "ratio" compares with half as many objects and is at most 2.3.
#include <string>
#include <unordered_map>
#include <vector>

#include "benchmarks/compare.h"
#include "zemfilesdk/property/property_handle.h"
#include "zemfilesdk/property/string_symbol.h"

using namespace zemsdk_vq_infra;

namespace {

constexpr int kClassProperties = 60;
constexpr int kUserProperties = 5;

/// Objects that share the properties of a class and have some of their own. Their ids come from one counter.
class Objects {
public:
    explicit Objects(int count)
    {
        KZemStringSymbol::AllocateGlobalStringSymbolMap();
        mType = KZemPropertyHandle::Create("Number", eZemDouble);
        mClass = KZemPropertyHandle::Create("Class", eZemNone);
        for (int i = 0; i < kClassProperties; ++i) mClass.Add(("Class " + std::to_string(i)).c_str(), mType);
        for (int i = 0; i < count; ++i) {
            mObjects.push_back(KZemPropertyHandle::Create(mClass));
            for (int j = 0; j < kUserProperties; ++j) {
                mObjects.back().Add(("User " + std::to_string(j)).c_str(), mType);
            }
        }
    }

    ~Objects()
    {
        for (KZemPropertyHandle& object : mObjects) object.Destroy();
        mClass.Destroy();
        mType.Destroy();
    }

    const KZemPropertyHandle& operator[](size_t index) const { return mObjects[index]; }

    int Walk() const
    {
        int steps = 0;
        for (const KZemPropertyHandle& object : mObjects) {
            for (auto p = object.GetFirstDescendent(); p.Valid(); p = object.GetNextDescendent(p)) ++steps;
            for (auto p = object.GetChild(); p.Valid(); p = p.GetSibling()) steps += p.GetChild().Valid();
        }
        return steps;
    }

private:
    KZemPropertyHandle mType;
    KZemPropertyHandle mClass;
    std::vector<KZemPropertyHandle> mObjects;
};

void WalkObjects(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    const Objects objects(count);
    const Objects half(count / 2);
    Compare(
        state, [&] { benchmark::DoNotOptimize(objects.Walk()); },
        [&] { benchmark::DoNotOptimize(half.Walk()); });
}

/// Of the class, or of the object itself.
void ReadDouble(benchmark::State& state, const char* name)
{
    const Objects objects(1000);
    std::vector<KZemPropertyHandle> properties;
    std::unordered_map<int, double> map;
    for (int i = 0; i < 1000; ++i) {
        properties.push_back(objects[i].Find(name, true));
        map[i] = i;
    }
    Compare(
        state,
        [&] {
            double sum = 0;
            for (const KZemPropertyHandle& property : properties) {
                double value = 0;
                property.Get(&value, eZemDouble);
                sum += value;
            }
            benchmark::DoNotOptimize(sum);
        },
        [&] {
            double sum = 0;
            for (int i = 0; i < 1000; ++i) sum += map.find(i)->second;
            benchmark::DoNotOptimize(sum);
        });
}

}  // namespace

BENCHMARK(WalkObjects)->Arg(40000)->UseManualTime()->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ReadDouble, inherited, "Class 30")->UseManualTime();
BENCHMARK_CAPTURE(ReadDouble, own, "User 2")->UseManualTime();

BENCHMARK_MAIN();
