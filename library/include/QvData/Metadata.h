#pragma once

namespace QvData {

/// Single bits of a field's metadata, combined in one integer. Files store them: a bit never changes its meaning.
enum eMetadata : int
{
    kMetadataFieldArray = 1,
    kMetadataReplicated = 4,
    kMetadataContentInformation = 8,
    kMetadataArrayItem = 32,
    kMetadataHidden = 64,
    kMetadataReadOnlyHint = 128
};

constexpr eMetadata operator|(eMetadata a, eMetadata b)
{
    return static_cast<eMetadata>(static_cast<int>(a) | static_cast<int>(b));
}

} // namespace QvData
