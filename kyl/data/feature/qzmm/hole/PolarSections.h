#include "kyl/algo/feature/qzmm/hole/PolarSections.h"  // has moved there
