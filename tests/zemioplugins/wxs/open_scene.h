#pragma once

#include <string>

#include "zemfilesdk/zemioplugins/wxs/records_p.h"

namespace zemsdk_vq_infra {

/// A file as the toolkit reads it, for as long as this lives.
struct OpenScene {
    explicit OpenScene(const std::string& path) : file(OpenFilewxs(path.c_str(), "rb"))
    {
        InitDatabasewxs(&database);
        ConnectDatabasewxs(file.get(), database);
    }
    ~OpenScene() { ReleaseDatabasewxs(&database); }
    OpenScene(const OpenScene&) = delete;
    OpenScene& operator=(const OpenScene&) = delete;

    wxs::KFileRecord file;
    databasewxs* database = nullptr;
};

}  // namespace zemsdk_vq_infra
