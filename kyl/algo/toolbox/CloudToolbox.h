#include "kyl/data/cloud/query/CloudToolbox.h"  // has moved there
