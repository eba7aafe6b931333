/*
 * Opens and closes the interpreter of one program, and passes Python's lock between the threads
 * that run in it. A PythonCaller makes a Hold if its thread has none. The Hold picks an idle
 * thread state or makes a new one, takes the lock with it, and puts it back among the idle ones at
 * the end. In between, lend and take_back give the lock to others while the thread waits. Two
 * thread-local pointers lead from a native to the Hold and the caller of its thread.
 */
#include "vorexcore/python/interpreter.h"

#include <new>
#include <utility>

#include "vorexcore/debug/debugger.h"
#include "vorexcore/python/debugging.h"
#include "vorexcore/python/interrupts.h"
#include "vorexcore/python/origin.h"

namespace vorex::python {
namespace {

constexpr script::Dialect dialect{.name = "Python",
                                  .reporter = "PYTHON",
                                  .prefix = "PY",
                                  .no_promise = "an ASYNC promise cannot be passed to Python yet"};

// Null while the lock is lent, whereas current_caller stays set: that is how a callback in the
// midst of lent work comes to need a Hold of its own.
thread_local Hold* current_hold = nullptr;
thread_local PythonCaller* current_caller = nullptr;

/// One that belongs to no thread of the system, so that any may use it.
PyThreadState* new_state(PyInterpreterState* interpreter) {
    PyThreadState* const state = _PyThreadState_Prealloc(interpreter);
    if (!state) throw std::bad_alloc();
    return state;
}

}  // namespace

// ---- the interpreter ----

Interpreter::Interpreter(Program& program, std::shared_ptr<const script::GameCode> code,
                         std::shared_ptr<CompiledFiles> compiled)
    : session(program, dialect, code->find_text()),
      code(std::move(code)),
      compiled(std::move(compiled)),
      debugger(debug::ProgramDebugger::of(program)) {}

void Interpreter::open() {
    PyThreadState* const first = new_interpreter();
    if (!first) throw std::bad_alloc();
    python = PyThreadState_GetInterpreter(first);
    halt = Ref(PyErr_NewException("vorex.VorexHalt", PyExc_BaseException, nullptr));
    // new_interpreter came back with the lock held. It has to go before the first Hold, which
    // takes it anew with the state that becomes idle here.
    PyEval_SaveThread();
    idle_states.push_back(first);
    // Not among the idle states, so no Hold can be given the one that the watcher uses. If this
    // throws, `python` is set already, and close still clears up.
    watchers_state = new_state(python);
    watcher.emplace(watchers_state, interrupt);
}

void Interpreter::close() {
    if (!python) return;
    // The watcher goes first: its thread state is deleted below, and the Hold would otherwise
    // enter itself with it.
    watcher.reset();
    Hold hold(*this);
    hold.ends_interpreter = true;
    // From here on, a `__del__` that the clearing sets off meets the trace function, which raises
    // instead of letting it run.
    interrupt(hold.state);
    if (watchers_state) idle_states.push_back(watchers_state);
    // All states but that of `hold` must be gone, because end_interpreter wants the last one. That
    // happens in the destructor of `hold`, after everything below.
    for (PyThreadState* const state : std::exchange(idle_states, {})) {
        PyThreadState_Clear(state);
        PyThreadState_Delete(state);
    }
    // The member is empty before its old content is let go, so whatever runs meanwhile finds no
    // half-destroyed list.
    std::exchange(functions, {});
    std::exchange(known_places, {});
    halt = {};
    // Makes a second close return at once, like one without an open.
    python = nullptr;
}

SourcePosition Interpreter::place_of(PyFrameObject* frame) {
    PyCodeObject* const code = code_of(frame);
    const int instruction = PyFrame_GetLasti(frame);
    // Addresses of objects are multiples of the alignment, so their lowest bits would tell nothing
    // apart. A quotient of 130 and instruction 6 give 136, which is slot 8 of 64.
    const std::size_t spread = reinterpret_cast<std::uintptr_t>(code) / alignof(std::max_align_t);
    KnownPlace& known = known_places[(spread + static_cast<std::size_t>(instruction)) % known_places.size()];
    if (known.code.get() != reinterpret_cast<PyObject*>(code) || known.instruction != instruction) {
        int line = 0, column = 0, ignored = 0;
        PyCode_Addr2Location(code, instruction, &line, &column, &ignored, &ignored);
        // The reference keeps the code alive while it is in the table; otherwise new code at the
        // same address could be taken for it. Python counts columns from 0 and has -1 for an
        // unknown one, which becomes 0 here.
        known = {Ref(Py_NewRef(reinterpret_cast<PyObject*>(code))),
                 instruction,
                 {session.program.file_name(file_of(frame)), static_cast<std::uint32_t>(std::max(line, 0)),
                  static_cast<std::uint32_t>(column + 1)}};
    }
    return known.place;
}

// ---- holding the lock ----

PyThreadState* Hold::idle_state(Interpreter& interpreter) {
    const std::lock_guard hold(interpreter.idle_lock);
    if (interpreter.idle_states.empty()) return new_state(interpreter.python);
    PyThreadState* const state = interpreter.idle_states.back();
    interpreter.idle_states.pop_back();
    return state;
}

Hold::Hold(Interpreter& interpreter) : interpreter(interpreter), state(idle_state(interpreter)) {
    take_back();
    // With a debugger this is what plants trace_lines. Without one there is nothing to do, as the
    // destructor cleared the state before it became idle.
    if (interpreter.debugger) cancel_interrupt(*this);
}

Hold::~Hold() {
    if (ends_interpreter) {
        end_interpreter();  // still a hook meanwhile: files that the game has left open are saved now
        current_hold = nullptr;
        return;
    }
    PyErr_SetHandledException(nullptr);  // a stop may have cut a handler short
    cancel_interrupt(*this);
    lend();
    const std::lock_guard hold(interpreter.idle_lock);
    // Only after lend: a state in the list may be taken by another thread at once, so it must no
    // longer be current here.
    interpreter.idle_states.push_back(state);
}

Hold* Hold::current() { return current_hold; }

void Hold::lend() noexcept {
    current_hold = nullptr;
    if (interpreter.watcher) interpreter.watcher->leave(state);
    PyEval_SaveThread();
}

// Undoes lend in reverse order, and starts a new turn for breathe_if_due.
void Hold::take_back() noexcept {
    (is_busy ? take_lock_again : take_lock)(state);
    if (interpreter.watcher) interpreter.watcher->enter(state);
    current_hold = this;
    since = std::chrono::steady_clock::now();
}

void Hold::lend_for(const std::function<void()>& work) {
    // Waits inside the work lend what else the thread holds, but not this a second time.
    struct Lent {
        explicit Lent(Hold& hold) : hold(hold), newest(set_newest(hold.before)) { hold.lend(); }
        ~Lent() {
            hold.take_back();
            set_newest(newest);
        }
        Hold& hold;
        WaitingHook* const newest;
    };
    // Its destructor also runs when the work throws, so the thread has the lock again before the
    // exception goes further.
    const Lent lent(*this);
    work();
}

void Hold::breathe_if_due() {
    constexpr std::chrono::milliseconds turn(5);
    if (std::chrono::steady_clock::now() - since < turn) return;
    is_busy = true;
    lend_for([] {});
    is_busy = false;
}

// ---- callers ----

PythonCaller::PythonCaller(Interpreter& interpreter, ExecContext& context)
    : Caller(interpreter.session, context), interpreter(interpreter), outer(current_caller) {
    // A nested caller uses the Hold that is there. If that one is lent, as in run_aside, the
    // callback gets a second Hold with another thread state.
    if (!current_hold) hold.emplace(interpreter);
    current_caller = this;
}

PythonCaller::~PythonCaller() {
    // The Hold goes first, so that code which runs while it is let go still finds this caller.
    hold.reset();
    current_caller = outer;
}

PythonCaller* PythonCaller::current() { return current_caller; }

void PythonCaller::run_aside(const std::function<void()>& work) {
    if (interpreter.debugger) return work();  // it looks into Python when something fails
    const Pinned here(*this);
    current_hold->lend_for(work);
}

std::unique_ptr<debug::DebugEvaluator> PythonCaller::debug_view() { return std::make_unique<PythonFrameView>(*this); }

SourcePosition PythonCaller::find_line(const Wanted& wanted) const {
    if (!current_hold) return {};
    const NoCollection quiet;
    Ref frame(reinterpret_cast<PyObject*>(PyThreadState_GetFrame(current_hold->state)));
    // Goes from the innermost frame outwards and stops at the first line of the game that is
    // wanted. Each step gives a new reference, which Ref lets go.
    while (frame) {
        auto* const running = reinterpret_cast<PyFrameObject*>(frame.get());
        if (origin_of(running) == Origin::game) {
            const SourcePosition place = interpreter.place_of(running);
            if (!wanted || wanted(place)) return place;
        }
        frame = Ref(reinterpret_cast<PyObject*>(PyFrame_GetBack(running)));
    }
    return {};
}

}  // namespace vorex::python
