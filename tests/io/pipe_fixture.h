#pragma once

#include <chrono>
#include <future>
#include <memory>
#include <string>
#include <thread>

#include "tests/attributes/manager_fixture.h"
#include "tests/system/environment.h"
#include "tests/temporary_folder.h"
#include "zemfilesdk/io/message.h"
#include "zemfilesdk/io/named_pipe.h"
#include "zemfilesdk/platform/files.h"

using namespace zemsdk_vq_infra;

struct Destroyer {
    void operator()(KZemMessage* message) const { message->Destroy(); }
};
using Message = std::unique_ptr<KZemMessage, Destroyer>;

inline std::string TextOf(const KZemMessage& message, const char* name)
{
    KString text = "(none)";
    message.Get(name, text);
    return text.Buffer();
}

inline std::string Read(KZemNamedPipe& pipe, size_t size)
{
    std::string bytes(size, '\0');
    bytes.resize(size_t(pipe.Read(bytes.data(), int(size))));
    return bytes;
}

inline bool Write(KZemNamedPipe& pipe, const std::string& bytes)
{
    return pipe.Write(bytes.data(), int(bytes.size())) == int(bytes.size());
}

/// Connects two pipes of this process.
class NamedPipe : public ManagerFixture {
protected:
    static std::future<bool> Serve(KZemNamedPipe& pipe, const std::string& name)
    {
        return std::async(std::launch::async,
                          [&pipe, name] { return pipe.Open(name.c_str(), KZemNamedPipe::eServer); });
    }

    /// Connects to a server. Tries again if the server isn't waiting yet.
    static bool Join(KZemNamedPipe& pipe, const std::string& name)
    {
        for (int i = 0; i < 5000 && !pipe.Open(name.c_str(), KZemNamedPipe::eClient); ++i)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return pipe.IsValid();
    }

    bool Connect(const std::string& name)
    {
        auto served = Serve(server, name);
        return Join(client, name) && served.get();
    }
    bool Connect() { return Connect(log); }

    /// On Linux, a server that waits for a client creates a file in `sockets`.
    TemporaryFolder runtime;
    const EnvironmentVariable runtimeFolder{"XDG_RUNTIME_DIR", runtime.Path()};
    const std::string sockets = platform::GetPrivateFolder(runtime.Path());
    /// The name of a pipe that no other process uses. On Windows, all processes share the names.
    const std::string log = "log" + runtime.Path().substr(runtime.Path().rfind('-'));
    KZemNamedPipe server;
    KZemNamedPipe client;
};
