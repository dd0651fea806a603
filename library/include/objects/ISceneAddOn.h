#pragma once

namespace QvContent {

/// Marks an extension that comes on top of a scene and is no part of it.
class ISceneAddOn
{
public:
    virtual ~ISceneAddOn() = default;
};

} // namespace QvContent
