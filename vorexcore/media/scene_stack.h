// The scenes that are open on a program's screen.
#pragma once
#include <functional>
#include <mutex>
#include <vector>

namespace vorex {

class ExecContext;

/// Clients only ever go back to where the last scene began. So where scenes of several threads overlap, one that ends
/// is *covered* by those that began after it, and stays on the screen until they are over. Any thread may call it, with
/// its own context.
class SceneStack {
public:
    /// `tell` begins it on the screen.
    void begin(const ExecContext& context, const std::function<void()>& tell);
    /// The thread's last scene.
    bool is_covered(const ExecContext& context) const;
    /// `tell` ends it on the screen: now, or later by the thread that ends the last scene which covers it.
    void end(ExecContext& context, std::function<void(ExecContext&)> tell);

private:
    struct Scene {
        const ExecContext* context;
        std::function<void(ExecContext&)> end = {};  // once it is over
    };

    mutable std::mutex lock;
    std::vector<Scene> all;
};

}  // namespace vorex
