#pragma once

/// From now on, freed memory is overwritten and never reused, so that code which goes on using a destroyed
/// object crashes. Call this in the child process of a death test: it can't be undone.
///
/// Does nothing under the address sanitizer, which finds such accesses itself.
void PoisonFreedMemory();
