// The scenes that are open on a program's screen.
#pragma once
#include <functional>
#include <mutex>
#include <vector>

namespace vorex {

/// Clients only ever go back to where the last scene began. So where scenes of several threads overlap, one that ends
/// is *covered* by those that began after it, and stays on the screen until they are over. Any thread may call it, with
/// something that is its own.
class SceneStack {
public:
    /// `tell` begins it on the screen.
    void begin(const void* thread, const std::function<void()>& tell);
    /// The thread's last scene.
    bool is_covered(const void* thread) const;
    /// `tell` ends it on the screen, now or later.
    void end(const void* thread, std::function<void()> tell);

private:
    struct Scene {
        const void* thread;
        std::function<void()> end = {};  // once it is over
    };

    mutable std::mutex lock;
    std::vector<Scene> all;
};

}  // namespace vorex
