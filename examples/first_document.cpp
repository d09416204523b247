// Creates objects with custom properties, groups them in collections, and prints them as a tree.
//
// Usage: build/examples/bin/first_document

#include <cstdio>

#include "zemfilesdk/zemsdk.h"

using namespace zemsdk_vq_infra;

namespace {

KZemObject* AddTree(KZemCollection* collection, const char* name, double height)
{
    KZemObject* tree = KZemObject::Create(collection, name);
    KZemTypedProperty<double> property = KZemProperty::Create(tree, "Height", DTDouble);
    property.Set(height);
    return tree;
}

/// Prints an object with its numeric properties, and then the objects that are connected to it as sources,
/// such as the members of a collection.
void Print(const KZemObject* object, int depth)
{
    std::printf("%*s%s", 2 * depth, "", object->GetName());
    for (KZemProperty property = object->GetFirstProperty(); property.IsValid();
         property = object->GetNextProperty(property)) {
        // `Get` converts other numeric types to double. It returns false for a property that isn't a number.
        double value = 0;
        if (property.Get(&value, eZemDouble)) std::printf(", %s = %g", property.GetName().Buffer(), value);
    }
    std::printf("\n");
    for (int i = 0; i < object->GetSrcObjectCount(); ++i) Print(object->GetSrcObject(i), depth + 1);
}

}  // namespace

int main()
{
    // The manager owns all objects.
    KZemSdkManager* manager = KZemSdkManager::Create();

    // A document contains everything that is saved in one file. Scenes are documents too.
    KZemDocument* document = KZemDocument::Create(manager, "Garden");

    KZemCollection* orchard = KZemCollection::Create(manager, "Orchard");
    document->AddRootMember(orchard);
    KZemObject* appleTree = AddTree(orchard, "Apple tree", 3.5);
    AddTree(orchard, "Pear tree", 4);
    KZemTypedProperty<int> water = KZemProperty::Create(orchard, "Water", DTInteger);
    water.Set(20);

    // A reference clone has the property values of its original, except those that you set in the clone. It
    // doesn't have the members of the original. An object can be a member of several collections.
    KZemCollection* clone = orchard->TypedClone(nullptr, KZemObject::eReferenceClone);
    clone->SetName("Reference clone of Orchard");
    document->AddRootMember(clone);
    clone->AddMember(appleTree);

    // This changes the value in the clone too.
    water.Set(30);

    std::printf("Objects of the document \"%s\":\n", document->GetName());
    for (int i = 0; i < document->GetRootMemberCount(); ++i) Print(document->GetRootMember(i), 1);

    manager->Destroy();  // destroys all objects
    return 0;
}
