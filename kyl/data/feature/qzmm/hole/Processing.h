#include "kyl/algo/feature/qzmm/hole/Processing.h"  // has moved there
