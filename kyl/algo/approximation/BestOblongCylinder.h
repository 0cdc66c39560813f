#include "kyl/data/cloud/fit/BestOblongCylinder.h"  // has moved there
