// A member that its record's table leaves out would never travel, and nobody would notice.
#include <gtest/gtest.h>

#include "vorexcore/records/messages.h"
#include "vorexcore/records/rigs.h"

namespace vorex {
namespace {

struct Anything {
    template <class T>
    operator T() const {
        return {};
    }
};

template <class T, class... Given>
constexpr std::size_t count_members() {
    if constexpr (requires { T{Given()..., Anything()}; })
        return count_members<T, Given..., Anything>();
    else
        return sizeof...(Given);
}

template <class T>
void expect_whole() {
    if constexpr (requires { T::table.fields; }) {
        EXPECT_EQ(T::table.fields.size(), count_members<typename T::Self>()) << T::table.name;
    }
}
template <class Union, class... Cases>
void expect_cases_whole(const record::OneOf<Union, Cases...>&) {
    (expect_whole<Cases>(), ...);
}

TEST(Tables, HaveEveryMember) {
    expect_cases_whole(GfxCommand().value);
    expect_cases_whole(AudioCommand().value);
    expect_cases_whole(OutboundMessage().value);
    expect_cases_whole(InboundMessage().value);
    expect_whole<GfxSpriteUpdate>();
    expect_whole<RigNode>();
}

}  // namespace
}  // namespace vorex
