#pragma once

#include "QvPlatform/Log.h"
#include "application/QvApplication.h"
#include "events/QvErrorHandler.h"

/// An application whose frames wait for nothing, and that logs errors only, none of them to the console.
class TestApplication : public Qv::QvSmartPtr<QvSim::QvApplication>
{
public:
    using QvSmartPtr::operator=;

    TestApplication()
        : m_formerLevel(Qv::LogGetLevel())
    {
        Qv::LogSetLevel(Qv::eLogError);
        QvSim::QvErrorHandler::sLogToConsole = false;
        *this = QvSim::QvApplication::create();
        (*this)->getApplicationContext().getData()->m_syncMode = QvSim::eSynchronizationMode::kSyncOff;
    }

    ~TestApplication()
    {
        *this = nullptr;
        QvSim::QvErrorHandler::sLogToConsole = true;
        Qv::LogSetLevel(m_formerLevel);
    }

    TestApplication(TestApplication const&) = delete;
    TestApplication& operator=(TestApplication const&) = delete;

private:
    Qv::eLogLevel m_formerLevel;
};
