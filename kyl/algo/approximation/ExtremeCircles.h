#include "kyl/data/cloud/fit/ExtremeCircles.h"  // has moved there
