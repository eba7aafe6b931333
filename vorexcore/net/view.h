// How the layers are scrolled on one player's screen, and so where that player sees what stands on them.
#pragma once
#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <vector>

#include "vorexchannel/fair_mutex.h"
#include "vorexcore/net/room_scenes.h"
#include "vorexcore/net/wire/moved_sprites.h"
#include "vorexcore/net/wire/outbox.h"
#include "vorexcore/world/sprite_world.h"

namespace vorex {

/// A command with places in the world, for many players. It is written once for all who haven't scrolled.
class PlacedCommand {
public:
    /// Without a world, nobody has. It is asked for the layers that the command doesn't name.
    PlacedCommand(const GfxCommand& command, const SpriteWorld* world);

    const SharedMessage& plain();
    SharedMessage seen_from(const ScrollOffsets& offsets) const;
    /// Writing it may take long, so that happens without any lock.
    bool is_long() const { return command.value.get_if<GfxCommand::Batch>(); }

private:
    const GfxCommand& command;
    std::map<SpriteId, std::uint8_t> layers;
    SharedMessage message;
};

/// Its lock is held while a message gets its place in the player's box, and only for that moment. So the places that
/// the player is told fit the scrolling that they have heard of before.
class View {
public:
    explicit View(std::shared_ptr<Outbox> outbox) : outbox(std::move(outbox)) {}

    void put(PlacedCommand& command);
    /// For a command that is still to come.
    struct Place {
        ScrollOffsets offsets;
        LateMessage message = {};
        void put(PlacedCommand& command) {
            message.put(offsets.empty() ? command.plain() : command.seen_from(offsets));
        }
    };
    Place keep_place();
    /// `moved` is the same for players who have scrolled.
    void put(const SharedMessage& plain, const std::function<const MovedSprites&()>& moved);

    /// A layer was scrolled. Whoever has done that fills the place which was kept for where its sprites are now.
    struct Scrolled {
        std::uint8_t layer;
        Point2F to;
        LateMessage message = {};
    };
    /// The player's program scrolls a layer. `before` is called first, unless the player has heard of exactly that.
    std::vector<Scrolled> scroll(const GfxCommand::SetScroll& to, const std::function<void()>& before);
    /// The same with the places of the layer's sprites, which were asked when the box had taken in so many messages.
    /// False: it has taken in more, so they may be older than what the player was told meanwhile.
    bool scroll(const GfxCommand::SetScroll& to, const std::function<void()>& before, const SharedMessage& places,
                std::uint64_t asked);
    bool is_scrolled(const GfxCommand::SetScroll& to);
    /// Any other command of theirs about layers. `room` is what the host shows to the player: a scene's end brings that
    /// back.
    std::vector<Scrolled> put(const GfxCommand& command, const SharedMessage& message, const RoomScenes::Scene& room);

    // What the host does to its layers. Of those that were there when a scene began, the player hears at its end.

    /// `before` is what they showed until then, and `worn` what a player still has on a layer that is freed.
    std::vector<Scrolled> put_from_host(const GfxCommand& command, const SharedMessage& message,
                                        RoomScenes::Scene before = {}, const RoomScenes::Messages& worn = {});
    /// What takes the screen from one picture of the host's to another.
    void put(RoomScenes::Scene shown, RoomScenes::Scene next);
    /// The same for a player who goes to another room. Layers that only that has weren't there when a scene began.
    void enter(RoomScenes::Scene shown, RoomScenes::Scene next);
    /// The player's own part in a change to such a layer, which a scene shows.
    void put_in_scene(std::uint8_t layer, const SharedMessage& message);

    const std::shared_ptr<Outbox> outbox;

private:
    struct Scene {
        ScrollOffsets offsets;
        RoomScenes::Scene room;          // as the screen showed it
        bool is_fast;                    // the host's layers stay there
        std::set<std::uint8_t> covered;  // of the host's, until its end
    };
    bool covers(std::uint8_t layer) const {
        return std::ranges::any_of(scenes, [&](const Scene& scene) { return scene.covered.contains(layer); });
    }
    RoomScenes::Scene uncovered(RoomScenes::Scene room) const;
    std::vector<Scrolled> put_now(const GfxCommand& command, const SharedMessage& message);
    void put_now(RoomScenes::Scene shown, RoomScenes::Scene next);
    bool knows(const GfxCommand::SetScroll& scroll) const;
    bool tell(const GfxCommand::SetScroll& scroll, const std::function<void()>& before);
    void scroll(std::uint8_t layer, Point2F to, std::vector<Scrolled>& scrolled);
    void scroll_all(ScrollOffsets wanted, std::vector<Scrolled>& scrolled);

    FairMutex lock;
    ScrollOffsets offsets;
    std::vector<Scene> scenes;                              // as it was when each open scene began
    std::map<std::uint8_t, GfxCommand::SetScroll> scrolls;  // as the client was told, and nothing has undone since
};

}  // namespace vorex
