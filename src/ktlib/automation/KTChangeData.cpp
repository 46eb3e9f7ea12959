#include "ktlib/automation/KTChangeData.h"
