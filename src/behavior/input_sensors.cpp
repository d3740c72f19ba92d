/*
 * Turns mouse, key and download input into numbered events of a sensor and fires the triggers
 * attached to them. Set-up adds the events by name in a fixed order, and the test functions later
 * compute an index in that same order, so name tables, enums and index arithmetic have to change
 * together. For buttons, hovering and keys, a start fires with the modifier keys as a filter, and
 * the matching end fires without it. Records are read as data first and references second: the
 * second step depends on the scope or key set from the first, and fills in what older streams
 * lack.
 */
#include "behavior/input_sensors.h"

#include <cstdarg>
#include <cstdio>
#include <iterator>

#include "entity/entity_refs.h"
#include "entity/input_event.h"

namespace {

// The position of a name is its event number, so the order must match EZMouseSensorEvent:
// "OnMouseOver" at position 3 is kZOnMouseOver.
const char* const kMouseEvents[] = {"OnLeftClick", "OnMiddleClick",  "OnRightClick",
                                    "OnMouseOver", "OnWheelForward", "OnWheelBackward"};
// Same order as EZBrowserSensorEvent, whose values are passed to Fire.
const char* const kBrowserEvents[] = {"OnFinalDownload", "OnInitialDownload"};

// The keys of each set, in the order of its events.
struct CZKeyEvent {
    const char* name;
    int keyCode;
};
constexpr CZKeyEvent kArrowKeys[] = {
    {"Up", kZKeyUp}, {"Down", kZKeyDown}, {"Right", kZKeyRight}, {"Left", kZKeyLeft}};
// These follow the ten digits in the keypad set, so position 1, "<+>", becomes event 11.
constexpr CZKeyEvent kKeypadSigns[] = {{"<.>", kZKeyKeypadPoint},
                                       {"<+>", kZKeyKeypadPlus},
                                       {"<->", kZKeyKeypadMinus},
                                       {"<*>", kZKeyKeypadTimes},
                                       {"</>", kZKeyKeypadDivide}};
constexpr CZKeyEvent kSpecialKeys[] = {{"<Esc>", kZKeyEscape},      {"<Tab>", kZKeyTab},
                                       {"<BkSpc>", kZKeyBackspace}, {"<Enter>", kZKeyEnter},
                                       {"<SpcBar>", kZKeySpace},    {"<Del>", kZKeyDelete},
                                       {"<Home>", kZKeyHome},       {"<End>", kZKeyEnd},
                                       {"<PgUp>", kZKeyPageUp},     {"<PgDown>", kZKeyPageDown}};
constexpr int kLetterCount = 26;
constexpr int kDigitCount = 10;
constexpr int kFunctionKeyCount = 12;

// N is deduced from the table, so a table can grow without a separate count. The result is the
// position in the table, or -1 if the key isn't in it.
template <size_t N>
int FindKey(const CZKeyEvent (&keys)[N], int keyCode) {
    for (size_t i = 0; i < N; i++)
        if (keys[i].keyCode == keyCode) return int(i);
    return -1;
}

// The position of a key code in a range of consecutive codes; -1 outside of it.
int FindInRow(int keyCode, int first, int count) {
    return keyCode >= first && keyCode < first + count ? keyCode - first : -1;
}

// Returns the event number of a key within a set, or -1 if the set doesn't contain it. The numbers
// must agree with the order in which SetKeySet adds the events.
int FindKeyEvent(int keySet, const CZInputEvent& event) {
    const bool keypad = event.modifiers & kZModifierKeypad;
    const int digit = FindInRow(event.code, kZKey0, kDigitCount);
    switch (keySet) {
        case kZKeySetLetters:
            return FindInRow(event.code, kZKeyA, kLetterCount);
        case kZKeySetArrows:
            return FindKey(kArrowKeys, event.code);
        case kZKeySetDigits:
            // Digits share their codes with the keypad and differ by the modifier: a 7 with the
            // keypad modifier is no event here, but event 7 of the keypad set.
            return keypad ? -1 : digit;
        case kZKeySetKeypad: {
            if (digit >= 0) return keypad ? digit : -1;
            // Signs are matched by their code alone, without a look at the keypad modifier.
            const int sign = FindKey(kKeypadSigns, event.code);
            return sign < 0 ? -1 : kDigitCount + sign;
        }
        case kZKeySetFunctionKeys:
            return FindInRow(event.code, kZKeyF1, kFunctionKeyCount);
        case kZKeySetSpecialKeys:
            return FindKey(kSpecialKeys, event.code);
        default:
            return -1;
    }
}

void AddKeyEvent(CZSensor* sensor, const char* format, ...) {
    // The longest names, such as "OnKeyPress: <SpcBar>", take 20 characters and the terminating
    // zero. A name too long for the buffer would be cut off by vsnprintf, not overflow it.
    char name[32];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(name, sizeof name, format, arguments);
    va_end(arguments);
    sensor->AddEvent(name);
}

}  // namespace

// ---- Mouse

void CZMouseSensor::Reset() {
    m_cursorKind = kZCursorArrow;
    // The link has to go while m_target still names the entity.
    if (m_target) UnlinkFrom(m_target);
    m_target = nullptr;
    m_scope = 0;
    CZSensor::Reset();
}

const CZParamRow* CZMouseSensor::FindParam(int id) {
    using T = CZMouseSensor;
    constexpr auto setCursorKind = [](T& self, int kind) {
        // A kind outside the range is ignored, and the earlier cursor stays.
        if (kind >= kZCursorGrab && kind <= kZCursorArrowSelectPlus) self.m_cursorKind = kind;
    };
    // The rows are static because ZFindParam takes them as a template argument, which needs static
    // storage.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::m_cursorKind, setCursorKind>(kZParamMouseCursor),
        ZParam<&T::m_beforePick>(kZParamMouseBeforePick),
    };
    return ZFindParam<kRows>(id);
}

void CZMouseSensor::RemoveTrigger(CZAction* action, int event) {
    CZSensor::RemoveTrigger(action, event);
    // Checked after the base class has removed the trigger, as otherwise the last one would still
    // be counted.
    if (!HasAnyTrigger()) m_cursorKind = kZCursorArrow;
}

void CZMouseSensor::ClearTriggers(int event) {
    CZSensor::ClearTriggers(event);
    if (!HasAnyTrigger()) m_cursorKind = kZCursorArrow;
}

void CZMouseSensor::SetTarget(int scope, CZIOEntity* target) {
    BeginSetUp();
    m_scope = scope;
    m_target = target;
    if (target) LinkTo(target);
    // All six events are added for every scope, so event numbers don't depend on the scope.
    for (const char* name : kMouseEvents) AddEvent(name);
}

// Modifier keys only filter the press; the release reaches every trigger.
bool CZMouseSensor::TestButton(const CZInputEvent& event) {
    // The button code serves directly as the event number, so the first three events must keep the
    // order of the button codes.
    if (event.code < kZButtonLeft || event.code > kZButtonRight) return false;
    return event.IsButtonDown() ? FireEventFiltered(event.code, true, event.modifiers, 0)
                                : FireEvent(event.code, false, 0);
}

bool CZMouseSensor::TestHover(const CZInputEvent& event) {
    return event.IsHoverStart() ? FireEventFiltered(kZOnMouseOver, true, event.modifiers, 0)
                                : FireEvent(kZOnMouseOver, false, 0);
}

bool CZMouseSensor::TestWheel(const CZInputEvent& event) {
    // Only the direction counts: three notches forward fire the event once. The wheel has no
    // release and no modifier filter.
    if (event.wheelNotches > 0) return FireEvent(kZOnWheelForward, true, 0);
    if (event.wheelNotches < 0) return FireEvent(kZOnWheelBackward, true, 0);
    return false;
}

int CZMouseSensor::WriteData(CZOStream& stream) {
    const int status = CZSensor::WriteData(stream);
    if (ZFailed(status)) return status;
    stream.WriteBoundedValue(20, unsigned(m_cursorKind));
    stream.WriteBoundedValue(4, unsigned(m_scope));
    return stream.WriteBool(m_beforePick);
}

int CZMouseSensor::ReadData(CZIStream& stream) {
    const int status = CZSensor::ReadData(stream);
    if (ZFailed(status)) return status;
    stream.ReadBoundedValue(20, &m_cursorKind);
    stream.ReadBoundedValue(4, &m_scope);
    // Cleared first, so that a stream from before 1.5.115, which lacks the flag, doesn't leave an
    // earlier value in place.
    m_beforePick = false;
    if (stream.IsVersionAtLeast(1, 5, 115)) stream.ReadBool(&m_beforePick);
    return stream.GetStatus();
}

int CZMouseSensor::WriteRefs(CZOStream& stream) {
    int status = CZSensor::WriteRefs(stream);
    // The scopes of the whole view have no target, so nothing is written for them. ReadRefs makes
    // the same test on the scope that ReadData has restored.
    if (!ZFailed(status) && m_scope == kZMouseScopeTarget) status = ZWriteRef(*this, stream, m_target);
    return status;
}

int CZMouseSensor::ReadRefs(CZIStream& stream) {
    int status = CZSensor::ReadRefs(stream);
    if (ZFailed(status)) return status;

    // Older streams have no wheel events.
    if (stream.IsVersionBefore(4, 5, 3)) {
        // Added after the base class has read its references, and forward before backward, to
        // agree with the numbers 4 and 5.
        AddEvent(kMouseEvents[kZOnWheelForward]);
        AddEvent(kMouseEvents[kZOnWheelBackward]);
    }

    m_target = nullptr;
    if (m_scope != kZMouseScopeTarget) return status;
    CZIOEntity* target = nullptr;
    status = ZReadRef(*this, stream, kZClassIOEntity, &target);
    if (ZFailed(status)) return status;
    m_target = target;
    LinkTo(m_target);
    return status;
}

// ---- Keyboard

void CZKeyboardSensor::Reset() {
    CZSensor::Reset();
    m_keySet = kZKeySetNone;
}

void CZKeyboardSensor::SetKeySet(int keySet) {
    // The set-up of events starts here, before the first one is added. An unknown set, or
    // kZKeySetNone, ends up with no events.
    BeginSetUp();
    m_keySet = keySet;

    const auto addRow = [this](char first, int count) {
        for (int i = 0; i < count; i++) AddKeyEvent(this, "OnKeyPress: %c", first + i);
    };
    const auto addKeys = [this](const auto& keys) {
        for (const CZKeyEvent& key : keys) AddKeyEvent(this, "OnKeyPress: %s", key.name);
    };
    switch (keySet) {
        case kZKeySetLetters:
            addRow('A', kLetterCount);
            break;
        case kZKeySetArrows:
            addKeys(kArrowKeys);
            break;
        case kZKeySetDigits:
            addRow('0', kDigitCount);
            break;
        case kZKeySetKeypad:
            addRow('0', kDigitCount);
            addKeys(kKeypadSigns);
            break;
        case kZKeySetFunctionKeys:
            // Function keys are named from 1 but numbered from 0: F1 is event 0 and F12 is event
            // 11.
            for (int i = 1; i <= kFunctionKeyCount; i++) AddKeyEvent(this, "OnKeyPress: F%d", i);
            break;
        case kZKeySetSpecialKeys:
            addKeys(kSpecialKeys);
            break;
        default:
            break;
    }
}

bool CZKeyboardSensor::TestKey(const CZInputEvent& event) {
    // The release is looked up with its own modifiers, so for digits its keypad state decides
    // again which set it belongs to.
    const int index = FindKeyEvent(m_keySet, event);
    if (index < 0) return false;
    return event.IsKeyDown() ? FireEventFiltered(index, true, event.modifiers, 0)
                             : FireEvent(index, false, 0);
}

int CZKeyboardSensor::WriteData(CZOStream& stream) {
    int status = CZSensor::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBoundedValue(7, unsigned(m_keySet));
    return status;
}

int CZKeyboardSensor::ReadData(CZIStream& stream) {
    int status = CZSensor::ReadData(stream);
    // Streams up to 1.0.829 don't contain the key set. ReadRefs derives it for exactly these, so
    // both version tests must stay the same.
    if (!ZFailed(status) && stream.IsVersionAfter(1, 0, 829)) status = stream.ReadBoundedValue(7, &m_keySet);
    return status;
}

int CZKeyboardSensor::ReadRefs(CZIStream& stream) {
    const int status = CZSensor::ReadRefs(stream);
    // The event count is evaluated after the base class has read its part: 26 events mean letters,
    // 4 mean arrows, and other counts fail. The size of kArrowKeys is therefore part of the old
    // format.
    if (ZFailed(status) || stream.IsVersionAfter(1, 0, 829)) return status;

    // The first versions tell key sets apart only by their size.
    if (GetEventCount() == kLetterCount)
        m_keySet = kZKeySetLetters;
    else if (GetEventCount() == int(std::size(kArrowKeys)))
        m_keySet = kZKeySetArrows;
    else
        return kZFailed;
    return status;
}

// ---- Browser

void CZBrowserSensor::SetUp() {
    BeginSetUp();
    for (const char* name : kBrowserEvents) AddEvent(name);
}

bool CZBrowserSensor::Fire(int event) {
    // A download has no end to report, so the event is fired as a start and without a modifier
    // filter.
    return FireEvent(event, true, 0);
}
