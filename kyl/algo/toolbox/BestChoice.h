#include "kyl/data/cloud/BestChoice.h"  // has moved there
