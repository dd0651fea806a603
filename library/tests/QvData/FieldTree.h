#pragma once

#include "QvData/Container.h"
#include "QvData/Field.h"

#include <functional>
#include <gtest/gtest.h>
#include <string>
#include <utility>

/// The container top with the container group with the field speed. Observers that note() makes put down their name and
/// the field that has changed.
class FieldTree : public ::testing::Test
{
protected:
    std::function<void(QvData::FieldBase const&)> note(std::string const& who)
    {
        return [this, who](QvData::FieldBase const& source) { m_calls += who + "(" + source.getID().str() + ") "; };
    }

    std::string take() { return std::exchange(m_calls, ""); }

    std::string m_calls;
    QvData::Container m_top{"top", nullptr};
    QvData::Container m_group{"group", &m_top};
    QvData::Field<int> m_speed{"speed", &m_group};
    QvData::Field<int> m_sink{"sink", nullptr};
};
