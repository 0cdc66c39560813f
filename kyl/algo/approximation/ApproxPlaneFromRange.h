#include "kyl/data/cloud/fit/ApproxPlaneFromRange.h"  // has moved there
