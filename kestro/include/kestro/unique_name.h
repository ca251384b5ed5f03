/*!
 * \file unique_name.h
 * \brief Names for the variables by which sources register what they offer.
 */
#pragma once

/*! \brief The prefix with a number that no other use in the same source gets. */
#define KESTRO_UNIQUE_NAME(prefix) KESTRO_JOIN_NAMES(prefix, __COUNTER__)
#define KESTRO_JOIN_NAMES(a, b) KESTRO_JOIN_EXPANDED_NAMES(a, b)
#define KESTRO_JOIN_EXPANDED_NAMES(a, b) a##b
