#include "kyl/data/cloud/fit/ApproxPlaneFromCloud.h"  // has moved there
