// Files and tokens that the server reads.
#pragma once
#include "vorexcart/manifest.h"
#include "vorexcore/records/catalog.h"
#include "vorexcore/records/claims.h"
#include "vorexcore/records/settings.h"
