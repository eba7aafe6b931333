// Memory for many values at once.
#pragma once
#include <cstddef>
#include <vector>

#include "vorexcore/value/value.h"

namespace vorex {

/// Asks the system for large pages where nothing has been written yet. Getting memory page by page is most of what a
/// large array costs.
void prefer_large_pages(const void* begin, std::size_t bytes);

/// No elements yet, and room for so many.
template <class Element = GameValue>
std::vector<Element> with_room_for(std::size_t count) {
    std::vector<Element> elements;
    elements.reserve(count);
    prefer_large_pages(elements.data(), count * sizeof(Element));
    return elements;
}

}  // namespace vorex
