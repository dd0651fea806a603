#pragma once

namespace QvSim {

class QvExtension;

/// An implementation that the animation module animates before and after the update, on the simulation thread.
class IAnimation
{
public:
    explicit IAnimation(QvExtension* extension);
    virtual ~IAnimation() = 0;

    virtual void animateOnPreUpdate();
    virtual void animateOnPostUpdate();
};

} // namespace QvSim
