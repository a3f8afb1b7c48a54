/*
 * Reads the bytes of a stored object into named members, compares two members by their written
 * form, and writes members back as bytes. Behind the form, the data are a run of name, value and
 * state byte. Reading and writing both begin AMF0 data within a holder, so that object numbers
 * agree on both sides.
 */
#include "security/storage/stored_members.h"

AmfDataForm formOfData(std::span<const uint8_t> data) {
    return AmfDataForm(BigEndianReader(data).readU32());
}

StoredMembers::StoredMembers(std::span<const uint8_t> data)
    : form(formOfData(data)), holder_{.kind = AmfValue::Kind::kHolder}, reader_(data, form) {
    // formOfData() has read the form with a reader of its own, so this one still stands before it.
    reader_.stream.skip(sizeof form);
    if (!isAmf3()) reader_.beginWithin(holder_);
    while (reader_.stream.remaining()) {
        const std::string name(reader_.readName());
        const AmfValue& value = reader_.readValue();
        const uint8_t state = reader_.stream.readU8();
        // Drops the member that broke off, keeps those before it and leaves isWhole false.
        if (reader_.failed()) return;
        const auto [place, isNew] = places_.try_emplace(name, all.size());
        // A repeated name keeps its first place and state but takes the later value: a=1, b=2, a=3
        // gives a=3, b=2.
        isNew ? all.push_back({name, &value, state}) : void(all[place->second].value = &value);
    }
    isWhole = !reader_.failed();
}

const StoredMember* StoredMembers::find(const std::string& name) const {
    const auto found = places_.find(name);
    return found == places_.end() ? nullptr : &all[found->second];
}

bool isSameValue(const StoredMember* a, const StoredMember* b, AmfStandIns* standIns) {
    if (!a || !b) return a == b;
    AmfDataWriter bytesOfA, bytesOfB;
    AmfTreeWriter writerOfA(bytesOfA, AmfTreeWriter::Form::kComparable),
        writerOfB(bytesOfB, AmfTreeWriter::Form::kComparable);
    writerOfA.writeValue(*a->value);
    writerOfB.writeValue(*b->value);
    if (bytesOfA.bytes != bytesOfB.bytes) return false;
    // Equal bytes mean that both writers have numbered their objects alike, so equal indexes name
    // counterparts.
    for (size_t i = 0; standIns && i < writerOfB.objects().size(); ++i)
        standIns->emplace(writerOfB.objects()[i], writerOfA.objects()[i]);
    return true;
}

std::optional<std::vector<uint8_t>> storedData(const std::vector<StoredMember>& members, bool isAmf3,
                                               std::vector<const AmfValue*>* objects,
                                               const AmfStandIns* standIns) {
    AmfDataWriter data;
    AmfTreeWriter writer(data, isAmf3 ? AmfTreeWriter::Form::kAmf3 : AmfTreeWriter::Form::kAmf0);
    writer.standIns = standIns;
    const AmfValue holder{.kind = AmfValue::Kind::kHolder};
    // Holds the place of the form, which is asked of the writer once all values are written.
    data.writeU32(0);
    if (!isAmf3) writer.beginWithin(holder);
    for (const auto& [name, value, state] : members) {
        writer.writeName(name);
        writer.writeValue(*value);
        data.writeU8(state);
    }
    data.replaceNumber(0, uint32_t(writer.dataForm()), sizeof(AmfDataForm));
    if (objects) objects->assign(writer.objects().begin(), writer.objects().end());
    return writer.failed() ? std::nullopt : std::optional(std::move(data.bytes));
}
