// BEGIN SCENE and its end, as far as they concern what a program's threads have in common.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

namespace vorex {

class ExecContext;
struct SceneSnapshot;

/// The open scenes of a program, in the order in which they began. Those of several threads may overlap: at its end
/// each takes back what no other has made or changed since, and leaves the rest to that one. Clients only ever go back
/// to where the last scene began, so that alone waits for those which began later. Any thread may call it, with its own
/// context.
class Scenes {
public:
    struct Thing {
        enum Kind : std::uint8_t { EVENT, RENDER, SHADER, LAYER, IMAGE, COLOR, DRAWING, SPRITE, BOUNDARIES } kind;
        std::uint64_t number = 0;
        std::string name = {};
        auto operator<=>(const Thing&) const = default;
    };
    using Things = std::set<Thing>;
    using Undo = std::function<void(ExecContext&)>;

    /// `start` begins it in the world and on the screen, and answers how the world was.
    void begin(ExecContext& context, const std::function<std::shared_ptr<const SceneSnapshot>()>& start);
    /// The thread is about to change something. `undo` is asked for what brings it back, unless its scene has that.
    void note(const ExecContext& context, const Thing& thing, const std::function<Undo()>& undo);
    /// The same for what the world brings back.
    void note(const ExecContext& context, Thing thing);

    /// Gets how the world was, and what scenes that began later have changed in it; null: there are none.
    using Restore = std::function<void(const SceneSnapshot&, const Things*)>;
    /// For the end of the thread's last scene.
    std::vector<Undo> take_back(const ExecContext& context, const Restore& restore);
    /// `tell` ends it on the screen: now, or later by the thread that ends the last scene which began after it.
    void end(ExecContext& context, std::function<void()> tell);

private:
    struct Scene {
        std::uint64_t number, outer;  // the latter: in which its thread has begun it
        std::shared_ptr<const SceneSnapshot> before = {};
        Things in_world = {};            // what was changed there
        bool is_over = false;            // it has been taken back
        std::function<void()> end = {};  // once it is over
    };
    struct Change {
        std::uint64_t scene;
        Undo undo;
    };
    std::vector<Scene>::iterator find(std::uint64_t number);
    std::uint64_t on_screen() const;  // 0: none

    std::mutex lock;
    std::vector<Scene> all;
    std::uint64_t begun = 0;
    std::map<Thing, std::vector<Change>> changes;  // of each thing, in their order
};

}  // namespace vorex
