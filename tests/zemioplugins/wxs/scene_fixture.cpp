#include "tests/zemioplugins/wxs/scene_fixture.h"
#include "tests/system/program.h"

#include <cstdlib>
#include <sstream>

namespace zemsdk_vq_infra {

namespace {

std::string Indent(const std::string& chunks)
{
    std::istringstream lines(chunks);
    std::string indented;
    for (std::string line; std::getline(lines, line);) {
        if (!line.empty()) indented += "    " + line + "\n";
    }
    return indented;
}

}  // namespace

std::string WxsSceneFixture::WriteScene(const std::string& objects, const std::string& nodes,
                                        const std::string& name) const
{
    const std::string listing =
        folder.Write("listing", "M3DMAGIC\n  M3D_VERSION 3\n  MDATA\n    MESH_VERSION 3\n" + Indent(objects) +
                                    "  KFDATA\n    KFHDR 5 \"\" 30\n" + Indent(nodes));
    const ProgramResult result = RunPython(WXS_TESTS "walk_chunks.py", {"write", listing});
    if (result.exitCode != 0) throw std::runtime_error(result.errors);
    return folder.Write(name, result.output);
}

}  // namespace zemsdk_vq_infra
