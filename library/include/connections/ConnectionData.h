#pragma once

#include "Qv/LivePointer.h"
#include "Qv/QvConnectionBase.h"
#include "Qv/QvPointer.h"
#include "QvData/Container.h"
#include "QvData/DelegateConnection.h"
#include "QvData/ExtensionField.h"
#include "QvData/Field.h"
#include "QvData/Reference.h"
#include "extensions/MissingFields.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace QvContent {

class ConnectionData;

/// The records of an array by the extensions at their ends. Each record updates its own entries when its ends change.
struct RecordIndex
{
    std::set<std::pair<QvSim::QvExtension const*, ConnectionData const*>> ends;
    std::size_t recordCount = 0;
};

/// A connection that is part of content. The record names its two ends by extension and field path, is stored and
/// loaded like any other field, and owns the live connection, which follows each change of the record. While it cannot
/// connect it shows the reason as an error of the extension that holds it.
///
/// Belongs to the thread that edits the content, the simulation thread as a rule.
class ConnectionData : public QvData::Container
{
public:
    ConnectionData(Qv::QvID const& id, QvData::Container* parent);
    ~ConnectionData() override;

    using QvData::Container::operator=;
    bool copyValue(QvData::FieldBase const& source) override;
    bool initializeFrom(QvData::FieldBase const& source) override;
    void _notifyChanged(QvData::FieldBase const& source) const override;
    void _notifyPropertyChangedToParents(QvData::FieldBase const& source) const override;

    virtual bool _canCreateConnection(QvData::FieldBase* source, QvData::FieldBase* sink) const;
    /// Why the record has no live connection; 0 when nothing is wrong.
    virtual int _getErrorId() const;
    virtual std::string _getErrorString(int id) const;
    /// The end of each error text of this record, by which it finds its own errors among those of the extension.
    virtual std::string _getConnectionIdentifier() const;

    /// Null clears an end.
    void set(QvData::FieldBase* source, QvData::FieldBase* sink, bool feedback);
    void setSource(QvData::FieldBase* source);
    void setSink(QvData::FieldBase* sink);
    /// Null while the end does not resolve.
    QvData::FieldBase* getSource() const;
    QvData::FieldBase* getSink() const;

    QvSim::QvExtension* getSourceExtension() const { return m_sourceExtension.getValue(); }

    QvSim::QvExtension* getSinkExtension() const { return m_sinkExtension.getValue(); }

    bool isFeedback() const { return m_feedback.getValue(); }

    /// True when both records name the same two ends.
    bool hasSameEnds(ConnectionData const& other) const;

    /// To be called before a file gives the record its values. These may name fields as older versions of the
    /// extensions did: the record connects nothing before restoreConnection() has found the fields that are meant, or
    /// their values would reach others.
    void awaitRestoring() { m_awaitsRestoring = true; }

    /// Finds the ends again after a load, also where newer versions of the extensions have replaced the fields. False
    /// when neither end can exist any more.
    bool restoreConnection();

    /// Careful: without a live connection, enable(false) switches the record off. With one it switches the record on,
    /// and `transfer` says whether the value moves at once.
    void enable(bool transfer);
    void disable();
    /// True when the record is connected, or would be if "Enabled" were set.
    bool valid() const;
    /// Empty when nothing is wrong.
    std::string getError() const;

    /// Runs a function that changes several fields of the record. The connection follows only at the end, also when the
    /// function throws: before that, the record may have a new source with the old sink. False when the record was
    /// deleted.
    bool _edit(std::function<void()> const& change);
    /// Compares the live connection with the record, and makes a new one if they differ.
    void _onUpdateConnection();
    /// Ends the live connection. The record stays.
    void _destroy();

    /// Adds the record to an index by extensions. The record keeps its entries up to date, also while its observers are
    /// not called, until it gets another place or is destroyed.
    void _enterIndex(std::shared_ptr<RecordIndex> const& index) const;

    bool _isIn(RecordIndex const& index) const { return m_recordIndex.get() == &index; }

    template <class Archive>
    void serialize(Archive& archive, unsigned int version);

protected:
    /// Ends the error that the extension shows for this record. For destructors.
    void _endError() noexcept;

    QvData::Field<bool> m_enabled;
    QvData::Field<bool> m_feedback;
    QvData::Field<QvSim::QvExtension*> m_sourceExtension;
    QvData::Field<std::string> m_sourceField;
    QvData::Field<QvSim::QvExtension*> m_sinkExtension;
    QvData::Field<std::string> m_sinkField;

private:
    /// One end of the connection, with the observers of its field.
    struct End
    {
        QvData::Field<QvSim::QvExtension*>& extension;
        QvData::Field<std::string>& path;
        /// The name of the field with the versions of the extension: see storeVersions().
        Qv::QvID const& versions;
        QvData::Reference<QvData::FieldBase> field;
        /// Observes the name and the place of the field.
        QvData::DelegateConnection fieldObserver;
        /// Set while the field is missing.
        QvSim::MissingFields::Waiter waiter;
    };

    class ErrorField;
    class Update;
    class Writer;

    /// False when the record was deleted.
    bool update();
    void updateOnce(Update& update);
    void destroyConnection();
    bool _validateConnection();
    bool _extensionsValid() const;
    void connectEnds(QvData::FieldBase* source, QvData::FieldBase* sink, Update& update);
    void followOwner();
    void _setError();
    void showError(int id);
    /// The extension shows the successor in place of the present error, or nothing if the successor is empty.
    void _removeErrorFromOwner(std::string const& successor = {});
    void _onUpdateConnectionData(QvData::FieldBase const& changed);
    void _onUpdateConnectionProperty();
    void onFieldPropertyChanged(End& end);

    void leaveIndex() const;

    QvData::FieldBase* resolve(End& end);
    void refresh(End& end);
    template <class Write>
    bool write(Write const& write);
    bool setEnd(End& end, QvData::FieldBase* field, Writer& writer);
    void storeVersions(End const& end);
    static void remember(End& end, QvData::FieldBase* field);
    void observeField(End& end);
    void waitForField(End& end);
    void onFieldDied(End& end);
    void searchAgain(End& end);

    /// A field among the hidden metadata of the record.
    QvData::Field<int>* m_error;
    Qv::QvPointer<Qv::QvConnectionBase> m_connection;
    End m_source;
    End m_sink;
    Qv::LivePointer<QvSim::QvExtension> m_trackedOwner;
    /// The error text that m_trackedOwner shows for this record.
    std::string m_shownError;
    /// The errors of an extension are copied with it, before its records: then they are not in m_shownError.
    bool m_mayHaveOldErrors;
    /// The ends fit, but there is no live connection because the record is switched off.
    bool m_disabledButValid = false;
    bool m_awaitsRestoring = false;
    /// The update in progress, or null.
    Update* m_update = nullptr;
    QvData::DelegateConnection m_dataObserver;
    QvData::DelegateConnection m_propertyObserver;
    mutable std::shared_ptr<RecordIndex> m_recordIndex;
    /// The extensions under which the index has the record.
    mutable std::pair<QvSim::QvExtension const*, QvSim::QvExtension const*> m_indexedEnds;
};

} // namespace QvContent
