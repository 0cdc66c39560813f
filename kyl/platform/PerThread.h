// What a thread keeps for itself, and gives back at its end.
//
//     thread_local PerThread<std::vector<int>> kept;
//     std::vector<int>& queue = *kept;
//
// A plain thread_local with a destructor won't do: the C library takes memory to note that destructor, and aborts the
// process when it gets none.
#pragma once

namespace kyl {

// A call at the end of this thread, unless that is the end of the process. Lives in a thread_local.
struct ThreadEndCall {
    void (*Function)(void* argument) = nullptr;
    void* Argument = nullptr;
    ThreadEndCall* Next = nullptr;

    bool Register() noexcept;  // false when the system can't note it
};

template <class T>
class PerThread {
public:
    T& operator*() {  // made on first use; may throw as new does
        if (!m_Value) [[unlikely]]
            Make();
        return *m_Value;
    }
    T* operator->() { return &**this; }

private:
    void Make() {
        m_Value = new T();
        m_End = {[](void* self) { static_cast<PerThread*>(self)->Delete(); }, this};
        m_End.Register();  // or else the value outlives the thread
    }
    void Delete() {
        delete m_Value;
        m_Value = nullptr;
    }

    T* m_Value = nullptr;
    ThreadEndCall m_End;
};

}  // namespace kyl
