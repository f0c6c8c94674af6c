// The version of the library that a host is built with.
#pragma once

#define QUELLIXER_VERSION_MAJOR 1
#define QUELLIXER_VERSION_MINOR 0
#define QUELLIXER_VERSION_PATCH 0
// For comparisons: 1.2.3 is 10203.
#define QUELLIXER_VERSION \
    (QUELLIXER_VERSION_MAJOR * 10000 + QUELLIXER_VERSION_MINOR * 100 + QUELLIXER_VERSION_PATCH)
