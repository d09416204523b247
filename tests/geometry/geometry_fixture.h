/*
 * Gives each test its own geometry and a shortcut for adding layers.
 */
#pragma once

#include "tests/attributes/manager_fixture.h"
#include "tests/geometry/layered_geometry.h"

namespace layered_geometry {

class GeometryFixture : public ManagerFixture {
protected:
    KZemLayer* NewLayer() { return geometry->GetLayer(geometry->CreateLayer()); }

    // This runs before `SetUp`, so the base constructor must already provide `manager`.
    KZemGeometry* geometry = KZemGeometry::Create(manager, "Body");
};

}  // namespace layered_geometry
