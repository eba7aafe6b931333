// Records as error reports and logs show them.
#pragma once
#include "vorexrecord/record.h"

namespace vorex::record {

/// `MusicLength { song_name: "theme", length_ticks: 960 }`; only the first elements of a long list.
std::string to_text(const Type& type, const void* from);
template <class T>
std::string to_text(const T& from) {
    return to_text(type_of<T>, &from);
}

}  // namespace vorex::record
