#pragma once

#include <cstddef>

// Blocks of plain memory that are not made by `new`; operator delete[] frees them. Null when there is no
// memory.

// Zeroes, of which the system supplies large ones as they are touched.
void* allocZeroed(size_t size);

// Gives a block another size and answers where it lies now; large ones move without being copied. Null leaves
// it as it was.
void* resizeBlock(void* block, size_t size);

// For a block that is about to be filled for the first time: the system supplies the pages of a large one in
// one go, which one by one cost several times what filling them does.
void touchPages(void* block, size_t size);
