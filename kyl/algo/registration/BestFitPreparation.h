// The search structures of a best fit. MatrixFit::BestFitCompute builds them itself, unless they are there: whoever
// fits the same components many times prepares them once.
//
//     InitTransformsAndScale(components, matrices, scale, nullptr);
//     InitComponents(components, maxDistance, scale, mode, nullptr);
//     ...  // the fits; the components stay as they are meanwhile
//     ReleaseComponents(components);
#pragma once

#include "kyl/algo/approximation/MatrixFit.h"

namespace kyl::Algo::Registration {

using ComponentTable = Approximation::MatrixFit::ComponentTable;
using MatrixTable = Approximation::MatrixFit::MatrixTable;

// The scale is a hundredth of the size of all components in their placements, without their loneliest points. The table
// owns its matrices, which come from Malloc; unless it has one for each component, they are replaced by identities.
// Gives a MatrixFit::BestFitResult: InvalidInput for a component that is prepared, or no cloud, mesh or polyline. After
// a failure the table is empty.
int InitTransformsAndScale(const ComponentTable& iComps, MatrixTable& ioMatrices, double& oScale, Thermometer* iThermo);

// Hangs the structures on GComp::m_pBestFitData of those that have none; none may be listed twice. Meshes that will
// move are sampled at the scale. An empty cloud gets nothing. Release the components after an exception, too.
void InitComponents(const ComponentTable& iComps, double iMaxDistance, double iScale, int iMode, Thermometer* iThermo);

int ReleaseComponents(const ComponentTable& iComps);  // those that are prepared; always 0

}  // namespace kyl::Algo::Registration
