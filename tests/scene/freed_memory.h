#pragma once

/// Makes `delete` overwrite memory instead of freeing it, so that code crashes if it uses a destroyed object.
/// This can't be undone, so call the function only in the child process of a death test.
///
/// Does nothing if the address sanitizer is enabled, because the sanitizer detects such code itself.
void PoisonFreedMemory();
