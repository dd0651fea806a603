/*
 * Offers a file section for tests that logs the steps a file takes with it. The declare, prepare
 * and clean-up methods and the work that serialize() postpones append the section's text and the
 * step to a static list. List, hook and counter of live sections are shared by all objects, so
 * tests have to reset the list and the hook.
 */
#pragma once

#include "QvData/Container.h"
#include "archives/LoadedPointers.h"
#include "archives/Storable.h"
#include "files/QvFile.h"
#include "files/QvFileSection.h"

#include <boost/serialization/string.hpp>

#include <functional>
#include <memory>
#include <string>
#include <vector>

/// A section with a text, and with fields if need be, which tells what the file does with it.
class NoteSection : public QvPersistence::QvFileSection
{
public:
    NoteSection()
    {
        setName("note");
        ++sAlive;
    }

    ~NoteSection() override { --sAlive; }

    char const* getClassName() const override { return "NoteSection"; }

    void declareReferencableObjects(QvPersistence::QvFile* file) override
    {
        sCalls.push_back(text + " declares");
        file->registerReferencableObject(this);
    }

    void prepareBeforeSaving(QvPersistence::QvFile*, int) override { sCalls.push_back(text + " prepares"); }

    void cleanupAfterLoading(QvPersistence::QvFile*) override { sCalls.push_back(text + " cleans up"); }

    template <class Archive>
    void serialize(Archive& archive, unsigned int)
    {
        using boost::serialization::make_nvp;
        archive& make_nvp("QvFileSection", boost::serialization::base_object<QvPersistence::QvFileSection>(*this));
        archive& make_nvp("text", text);
        // Loading takes ownership of the fields, while saving only lends the archive a plain
        // pointer. Both branches use the name "fields" and have to change together.
        if constexpr (Archive::is_loading::value) {
            fields = QvPersistence::loadOwned<QvData::FieldBase>(archive, "fields");
        } else {
            QvData::FieldBase* const pointer = fields.get();
            archive << make_nvp("fields", pointer);
        }
        // Runs later, so it has a copy of the text and does not depend on the section.
        archive.addPostProcess([text = text] { sCalls.push_back(text + " finishes"); });
        if (sOnStored) {
            sOnStored();
        }
    }

    std::string text;
    std::unique_ptr<QvData::FieldBase> fields;

    static inline int sAlive = 0;
    static inline std::vector<std::string> sCalls;
    /// Runs at the end of every section that is read or written.
    static inline std::function<void()> sOnStored;
};

BOOST_CLASS_EXPORT_KEY2(NoteSection, "NoteSection")
