// Blocks for cells and their items. They come from malloc, because realloc lets a huge one grow without a copy.
#pragma once
#include <cstdlib>
#include <new>

namespace vorex::basic2 {

inline void* allocate(std::size_t bytes) {
    if (void* block = std::malloc(bytes)) return block;
    throw std::bad_alloc();
}

inline void* reallocate(void* block, std::size_t bytes) {
    if (void* moved = std::realloc(block, bytes)) return moved;
    throw std::bad_alloc();
}

}  // namespace vorex::basic2
