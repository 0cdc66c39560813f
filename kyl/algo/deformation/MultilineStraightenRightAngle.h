#include "kyl/data/line/MultilineStraightenRightAngle.h"  // has moved there
