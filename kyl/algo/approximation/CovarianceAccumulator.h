#include "kyl/math/solver/CovarianceAccumulator.h"  // has moved there
