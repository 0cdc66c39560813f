#include "kyl/algo/reconstruction/constraint/ConstraintLinesExtractor.h"  // has moved there
