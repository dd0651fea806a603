/*
 * Counts per thread how deeply the scopes in which unowned changes are made nest.
 */
#include "distribution/UnownedChanges.h"

namespace QvSim {

namespace {

constinit thread_local int tDepth = 0;

} // namespace

UnownedChanges::UnownedChanges()
{
    ++tDepth;
}

UnownedChanges::~UnownedChanges()
{
    --tDepth;
}

bool UnownedChanges::areBeingMade()
{
    return tDepth != 0;
}

} // namespace QvSim
