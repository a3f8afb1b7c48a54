/*
 * Connects the script class Date to DateTime, which does the calendar arithmetic, parsing and
 * formatting. A DateObject holds a single DateTime; getters read a field of it in local time or
 * UTC, and setters gather their arguments in an array of fields and apply them in one step. In
 * that array NaN stands for a field that was not given, so a NaN passed by the caller has to be
 * noticed separately.
 */
#include "vm2/classes/dates/date.h"

#include <algorithm>

#include "vm2/classes/dates/date.natives.h"
#include "vm2/exec/native.h"

namespace ork2 {

namespace {

using Zone = DateTime::Zone;

// Dates are short enough for no allocation to fail.
String* textOf(OrkCore& core, DateTime date, DateTime::Form form) {
    return core.newString(date.format(form));
}

// Values take the place of the fields from `first` on. False when one of them is NaN.
bool readFields(OrkCore& core, Rest values, DateTime::Fields& fields, DateTime::Field first) {
    // Surplus values are ignored and not written past the last field.
    const size_t count = std::min(values.size(), fields.size() - first);
    for (size_t i = 0; i < count; ++i) fields[first + i] = core.number(values[i]);
    // Without values the range is empty and the answer is true.
    return std::none_of(&fields[first], &fields[first] + count, isNaN);
}

double compose(OrkCore& core, Rest values, Zone zone) {
    // A year or month not given stays NaN, while the day defaults to 1 and the time of day to
    // zero. The result of readFields is not needed, as a NaN among the values stays in the fields.
    DateTime::Fields fields = {makeNaN(), makeNaN(), 1};
    readFields(core, values, fields, DateTime::kYear);
    return DateTime::compose(fields, zone);
}

double setFields(DateObject* self, Rest values, DateTime::Field first, Zone zone) {
    DateTime::Fields fields;
    fields.fill(makeNaN());
    // A NaN from the caller discards the whole date; passed on, it would look like a field left
    // out.
    if (!readFields(self->core(), values, fields, first)) {
        self->value = {};
    } else if (first < DateTime::kHours) {
        self->value.setDatePart(fields, zone);
    } else {
        self->value.setTimePart(fields, zone);
    }
    return self->value.time();
}

}  // namespace

DateObject* DateObject::make(const Toplevel& toplevel, DateTime value) {
    auto* date = static_cast<DateObject*>(toplevel.builtinClass(CoreClass::kDate)->newInstance());
    date->value = value;
    return date;
}

String* DateObject::format(OrkCore& core) const {
    return core.concatStrings(
        {"<", textOf(core, value, DateTime::Form::kFull), ">@", core.toHexString(atom().word())});
}

DateClass::DateClass(VTable* vtable) : ClassClosure(vtable) {
    // The prototype is itself a DateObject, so the date methods find a value in it too.
    setPrototype(newScriptObject<DateObject>(ivtable(), toplevel().objectPrototype()));
}

Atom DateClass::call(int32_t, Atom*) {
    return textOf(core(), DateTime::now(), DateTime::Form::kFull)->atom();
}

void DateNatives::constructor(NativeCall& call, DateObject* self, Rest args) {
    if (args.empty()) {
        self->value = DateTime::now();
    } else if (args.size() > 1) {
        self->value = DateTime(compose(call.core, args, Zone::kLocal));
    } else {
        // A single number is a time value, not a year; only two or more arguments are read as
        // fields.
        self->value = DateTime(args[0].isString() ? DateTime::parse(args[0].string()->view())
                                                  : call.core.number(args[0]));
    }
}

double DateNatives::UTC(NativeCall& call, DateClass*, Rest fields) {
    return compose(call.core, fields, Zone::kUtc);
}

double DateNatives::parse(NativeCall& call, DateClass*, Atom text) {
    return DateTime::parse(call.core.string(text)->view());
}

String* DateNatives::format(NativeCall& call, DateObject* self, int32_t form) {
    return textOf(call.core, self->value, DateTime::Form(form));
}

double DateNatives::getTime(NativeCall&, DateObject* self) {
    return self->value.time();
}

double DateNatives::setTime(NativeCall&, DateObject* self, double time) {
    self->value = DateTime(time);
    // Read back from the stored date, so the caller sees what was kept and not merely what was
    // passed.
    return self->value.time();
}

double DateNatives::getTimezoneOffset(NativeCall&, DateObject* self) {
    return self->value.getTimezoneOffset();
}

double DateNatives::getDay(NativeCall&, DateObject* self) {
    return self->value.weekday(Zone::kLocal);
}

double DateNatives::getUTCDay(NativeCall&, DateObject* self) {
    return self->value.weekday(Zone::kUtc);
}

#define ACCESSORS(Name, field, zone)                                            \
    double DateNatives::get##Name(NativeCall&, DateObject* self) {              \
        return self->value.get(DateTime::field, Zone::zone);                    \
    }                                                                           \
    double DateNatives::set##Name(NativeCall&, DateObject* self, Rest fields) { \
        return setFields(self, fields, DateTime::field, Zone::zone);            \
    }
// Each field yields four natives: getter and setter, in local time and in UTC.
#define FIELD(Name, field) ACCESSORS(Name, field, kLocal) ACCESSORS(UTC##Name, field, kUtc)

FIELD(FullYear, kYear)
FIELD(Month, kMonth)
FIELD(Date, kDate)
FIELD(Hours, kHours)
FIELD(Minutes, kMinutes)
FIELD(Seconds, kSeconds)
FIELD(Milliseconds, kMilliseconds)

}  // namespace ork2
