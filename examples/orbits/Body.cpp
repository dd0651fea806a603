#include "orbits/Body.h"

#include "Qv/QvConnection.h"
#include "QvMath/Transformation.h"
#include "extensions/ImplementationAs.h"

#include <cmath>
#include <numbers>

namespace Orbits {

Body::Body(QvSim::QvObject* proxy)
    : IObject(proxy, 1)
    , IMobile(proxy)
    , m_distance("Distance", 0.0, proxy->getParameterContainer())
    , m_period("Period", 1.0, proxy->getParameterContainer())
    , m_place("Place", Matrix::kIdentity, proxy->getOutputContainer())
{
    // Each instance of a body may have an orbit of its own. When it is loaded the next time, all its other fields have
    // the values of the definition again.
    QvSim::QvObject::setInstanceData(m_distance);
    QvSim::QvObject::setInstanceData(m_period);
    // The connection is deleted with its fields.
    new Qv::QvConnection(&m_place, &getLocalTransformField(), true);
}

Body::~Body() = default;

bool Body::isCompatible(QvSim::QvExtension* extension) const
{
    return QvSim::implementationAs<Body>(extension) != nullptr;
}

void Body::moveTo(double time)
{
    double const angle = 2 * std::numbers::pi * time / m_period.getValue();
    double const distance = m_distance.getValue();
    m_place = QvMath::Transformation::createTranslationT(distance * std::cos(angle), distance * std::sin(angle), 0.0);
}

} // namespace Orbits
