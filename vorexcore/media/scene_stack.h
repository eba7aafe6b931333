// The scenes that are open in a program, whichever of its threads has begun them.
#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace vorex {

class ExecContext;

/// Scenes of several threads may overlap. At its end each takes back what no other has changed since; what another has,
/// that one takes back. Clients only ever go back to where the last scene began, so that alone waits for those that
/// began later. Any thread may call it, with its own context.
class SceneStack {
public:
    struct Thing {
        enum Kind { SHADER, LAYER, IMAGE, COLOR } kind;
        std::size_t number = 0;
        std::string name = {};
        auto operator<=>(const Thing&) const = default;
    };
    using Undo = std::function<void(ExecContext&)>;

    /// `tell` begins it on the screen.
    void begin(const ExecContext& context, const std::function<void()>& tell);
    /// The thread is about to change something. `undo` is asked for what brings it back, unless its scene has that.
    void note(const ExecContext& context, const Thing& thing, const std::function<Undo()>& undo);
    /// For the end of the thread's last scene.
    std::vector<Undo> take_back(const ExecContext& context);
    /// `tell` ends it on the screen: now, or later by the thread that ends the last scene which began after it.
    void end(const ExecContext& context, std::function<void()> tell);

private:
    struct Scene {
        const ExecContext* context;
        std::uint64_t number;
        std::function<void()> end = {};  // once it is over
    };
    struct Change {
        std::uint64_t scene;
        Undo undo;
    };

    mutable std::mutex lock;
    std::vector<Scene> all;
    std::uint64_t begun = 0;
    std::map<Thing, std::vector<Change>> changes;  // of each thing, in their order
};

}  // namespace vorex
