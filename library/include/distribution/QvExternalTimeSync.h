#pragma once

#include "distribution/QvTimeSyncInterface.h"

namespace QvSim {

/// A clock that stands where it was set.
class QvExternalTimeSync : public QvTimeSyncInterface
{
public:
    double getTime() const override { return m_time; }

    void setTime(double time) override { m_time = time; }

    int getType() const override { return kExternalType; }

private:
    double m_time = 0;
};

} // namespace QvSim
