// The surface beside closed lines that lie in it, and which side of them stays.
#pragma once

#include <vector>

#include "kyl/algo/deformation/borders/Border_internal.h"

namespace kyl::Algo::Deformation {

// What a part of the mesh that was cut along an inlaid line looks like there. Sums over the edges of its rim.
struct InlaidSide {
    Border* Owner = nullptr;
    bool IsLeft = false;    // of the line, seen from outside
    double Turning = 0.0;   // by how much a parallel line is longer, for each unit of its distance
    GVector3 Inwards;       // the directions into the part, each as long as its edge
    double Outwards = 0.0;  // how much of them leads away from the middle of the line
    double Area = 0.0;      // of the part
    bool IsStrip = true;    // all of the part lies within the reconstruction distance of the line

    void AddEdge(const Triangle& t, int edge);
    void SetDirection(bool isLeft);
};

// Sets m_KeepsLeft and m_IsHole of their borders. The tolerance is for planes to be the same.
void ChooseStayingSides(const std::vector<InlaidSide>& sides, double tolerance);

}  // namespace kyl::Algo::Deformation
