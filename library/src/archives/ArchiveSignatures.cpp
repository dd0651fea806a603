/*
 * Gives the version and the two signatures of binary archives, which must stay equally long for
 * BinaryInArchive::loadSignature().
 */
#include "archives/ArchiveSignatures.h"

namespace QvPersistence {

char const* getBinaryArchiveSignature()
{
    return "QuorinTavrelFileArchiveID";
}

char const* getBinaryArchiveSignature_BackwardCompatiblity()
{
    return "BinaryNoTrackingArchiveID";
}

std::uint32_t getBinaryArchiveVersion()
{
    return 620131212;
}

} // namespace QvPersistence
