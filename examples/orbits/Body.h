#pragma once

#include "QvData/Field.h"
#include "objects/IContent.h"
#include "objects/IMobile.h"
#include "objects/IObject.h"

namespace Orbits {

/// A heavenly body. It circles the body that holds it, and holds the bodies that circle it. As content it is part of
/// key frames.
class Body : public QvSim::IObject, public QvSim::IMobile, public QvSim::IContent
{
public:
    explicit Body(QvSim::QvObject* proxy);
    ~Body() override;

    bool isCompatible(QvSim::QvExtension* extension) const override;

    /// Moves the body to where it is at a time of the simulation, in seconds.
    void moveTo(double time);

private:
    QvData::Field<double> m_distance;
    QvData::Field<double> m_period;
    /// Connected to the transform. An output that feeds another field goes from the master to the slaves in every
    /// frame.
    MatrixField m_place;
};

} // namespace Orbits
