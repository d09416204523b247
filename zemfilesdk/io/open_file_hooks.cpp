#include "zemfilesdk/io/open_file_hooks.h"

namespace zemsdk_vq_infra {

KZemOpenFileHooks gZemOpenFileHooks;

}  // namespace zemsdk_vq_infra
