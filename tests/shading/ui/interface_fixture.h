/*
 * Gives tests a recording host that uses the fixture's SDK manager.
 */
#pragma once

#include "tests/attributes/manager_fixture.h"
#include "tests/shading/ui/recording_host.h"

class InterfaceFixture : public ManagerFixture, public RecordingHost {
protected:
    /* `ManagerFixture` is the first base, so it is constructed before `manager` is read. */
    InterfaceFixture() : RecordingHost(manager) {}
};
