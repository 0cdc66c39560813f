// Closest points creep: surfaces slide along each other in many steps of one direction, each a little shorter than the
// one before. The accelerator follows three probe points through the steps. When they go on like that, it replaces a
// step by the sum of the geometric series (Aitken's extrapolation).
#pragma once

#include <array>

#include "kyl/math/Matrix3x4.h"

namespace kyl::Algo::Registration {

class BestFitAccelerator {
public:
    BestFitAccelerator(const GPointDouble& centre, double radius);  // of what moves

    bool Update(Matrix3x4& step);  // true when it has lengthened the step
    void Restart() { m_State = State::Settling; }
    void Mistrust() { m_Damping = 0.01; }  // after a step that went too far; trust comes back step by step

private:
    enum class State {
        Settling,  // the next step mends what a jump has left, and tells nothing of the way
        Starting,
        Tracking,
    };
    using Points = std::array<GPointDouble, 3>;
    using Moves = std::array<GVector3, 3>;

    double FactorFor(const Moves& moves);

    State m_State = State::Settling;
    Points m_Probes;
    Points m_Previous;  // where the steps so far have taken them
    Moves m_PreviousMove;
    double m_Damping = 1.0;
};

}  // namespace kyl::Algo::Registration
