// Makes measurements agree that overlap: finds for each element (a strip, an image, a sensor) the linear correction
// v -> s * v + t that brings the values closest wherever two elements measured the same thing.
//
// Left alone, all corrections would shrink to 0. So some elements are held at, or pulled towards, s = 1 and t = 0.
#pragma once

#include <cstdint>
#include <set>
#include <vector>

#include "kyl/math/Matrix.h"
#include "kyl/platform/Result.h"

namespace kyl::Math::LinearOptimization {

// Values that two elements measured at the same places.
struct Interaction {
    std::uint32_t FirstIndex = 0;
    std::uint32_t SecondIndex = 0;  // not below FirstIndex
    std::vector<double> FirstValues;
    std::vector<double> SecondValues;  // as many at least; the rest is ignored
};

class MinimizeSquareDistances {
public:
    enum class ConstraintType : std::uint32_t {
        Soft = 0,     // the constrained elements are pulled towards the identity
        Fixed = 1,    // they keep it
        SoftAll = 2,  // all elements are pulled; ConstrainedElements is ignored
    };

    struct Input {
        const std::vector<Interaction>& Interactions;
        const std::set<std::uint32_t>& ConstrainedElements;  // those without interactions are ignored
        LinearOptimization::MinimizeSquareDistances::ConstraintType ConstraintType = ConstraintType::Soft;
        double Weight = 1.0;  // of the pull, against the distances
    };

    struct Output {
        std::vector<double> Solution;  // s and t of element 0, of element 1 ... up to the last one that interacts
    };

    enum class ExitCode : std::uint32_t {
        Success = 0,
        SingularSystem = 1,      // some correction isn't determined
        InvalidInteraction = 2,  // SecondIndex below FirstIndex or above 2^30, or too few SecondValues
        NoInteraction = 3,
        NoConstrainedElement = 4,  // needed unless ConstraintType is SoftAll
        UnknownConstraintType = 5,
    };

    // The cost grows with the cube of the number of elements.
    static Container::Result<Output, ExitCode> Compute(const Input& iParam);

    // The steps work on matrices of 2x2 blocks, one for each pair of elements.
    static Algebra::Matrix GetConstrainMat(const Algebra::Matrix& M);  // negates all blocks off the diagonal
    // Without the blocks that couple an element of the set with another one.
    static Algebra::Matrix GetMFreePart(const Algebra::Matrix& M, const std::set<std::uint32_t>& elements);
};

// Takes the elements whose diagonal block is null out of M, and returns them.
std::set<std::uint32_t> RemoveNonInteractingElements(Algebra::Matrix& M);
// Puts them back into a solution, with the identity as their correction.
std::vector<double> UpdateResultsToIncludeRemovedElements(const std::vector<double>& solution,
                                                          const std::set<std::uint32_t>& removed);

}  // namespace kyl::Math::LinearOptimization
