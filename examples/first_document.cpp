// A first program: a document with a few objects, their properties and connections, printed as a tree.

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

/// Makes an object in a collection and gives it a property.
KZemObject* Plant(KZemCollection* collection, const char* name, double height)
{
    KZemObject* tree = KZemObject::Create(collection, name);
    KZemTypedProperty<double> property = KZemProperty::Create(tree, "Height", DTDouble);
    property.Set(height);
    return tree;
}

/// Prints an object with its numbers, and below it the objects connected to it. A value can be read as any
/// type that it converts to.
void PrintTree(const KZemObject* object, int depth)
{
    std::printf("%*s%s", 2 * depth, "", object->GetName());
    for (KZemProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        double value = 0;
        if (property.Get(&value, eZemDouble)) std::printf(", %s %g", property.GetName().Buffer(), value);
    }
    std::printf("\n");
    for (int i = 0; i < object->GetSrcObjectCount(); ++i) PrintTree(object->GetSrcObject(i), depth + 1);
}

}  // namespace

int main()
{
    // The manager owns every object from its creation on.
    KZemSdkManager* manager = KZemSdkManager::Create();

    // Files are read into documents and written from them.
    KZemDocument* garden = KZemDocument::Create(manager, "Garden");

    // A collection holds its members by connections. What is connected to something in a document belongs to
    // the document too; its root members are where one starts.
    KZemCollection* orchard = KZemCollection::Create(manager, "Orchard");
    garden->AddRootMember(orchard);
    KZemObject* apple = Plant(orchard, "Apple tree", 3.5);
    Plant(orchard, "Pear tree", 4);

    KZemTypedProperty<int> water = KZemProperty::Create(orchard, "Water", DTInteger);
    water.Set(20);

    // This clone reads every value that it doesn't set itself from the original. Members aren't cloned, but
    // an object may be a member of several collections.
    KZemCollection* shade = orchard->TypedClone(nullptr, KZemObject::eReferenceClone);
    shade->SetName("Places in the shade");
    garden->AddRootMember(shade);
    shade->AddMember(apple);

    // So this changes both.
    water.Set(30);

    std::printf("%s has %d objects:\n", garden->GetName(), garden->GetMemberCount());
    for (int i = 0; i < garden->GetRootMemberCount(); ++i) PrintTree(garden->GetRootMember(i), 1);

    // All that it owns goes with the manager.
    manager->Destroy();
    return 0;
}
