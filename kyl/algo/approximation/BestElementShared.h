#include "kyl/data/cloud/fit/BestElementShared.h"  // has moved there
