// Actions that affect more than the objects of a scene: the page, downloads, the clock, and the entities of
// the scene themselves.
#pragma once

#include "behavior/action_kinds.h"
#include "core/color.h"
#include "core/engine_string.h"
#include "entity/download_request.h"
#include "entity/param_table.h"

// This header uses both types only through pointers, so a forward declaration of each is enough.
class CZClock;
class CZObject;

// The ids of each action run on from a base of their own: 50001000 for the hyperlink, 50002000 for
// the tooltip, 50010000 for the time and 50011000 for the download. The blocks do not overlap, so
// an id alone tells whose parameter is meant.
constexpr int kZParamHyperlinkText = 50001000;
constexpr int kZParamHyperlinkNewWindow = 50001001;
constexpr int kZParamHyperlinkFunction = 50001002;

constexpr int kZParamTooltipText = 50002000;
constexpr int kZParamTooltipTextColor = 50002001;
constexpr int kZParamTooltipBackColor = 50002002;

constexpr int kZParamGotoTime = 50010000;

constexpr int kZParamDownloadURL = 50011000;
constexpr int kZParamDownloadMode = 50011001;
constexpr int kZParamDownloadProgress = 50011002;
constexpr int kZParamDownloadFlag = 50011003;
constexpr int kZParamDownloadState = 50011004;

// Opens an address, or calls a function of the page.
class CZHyperlinkAction
    : public CZTabledParams<CZHyperlinkAction,
                            CZOneShotAction<kZClassHyperlinkAction, kZTagHyperlinkAction>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    void Start(float late) override;
    // Turns down every condition, whatever number is passed.
    bool AcceptsCondition(int condition) const override { return false; }

private:
    CZString m_text;
    bool m_newWindow = false;
    bool m_callsFunction = false;
};

// Gives an object a tooltip while it runs.
class CZTooltipTextAction
    : public CZTabledParams<CZTooltipTextAction,
                            CZStoppableAction<kZClassTooltipTextAction, kZTagTooltipTextAction>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    void Stop() override;
    int DefaultCondition() const override { return kZConditionRisingEdge; }
    // The count is 1 or 0, so the only index that can have an entity behind it is 0. That is why
    // GetOutput can ignore its argument.
    int GetOutputCount() const override { return m_object.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_object); }

    void SetUp(CZObject* object);

private:
    CZEntityAddr m_object;
    CZString m_text;
    // Components run from 0 to 1, so the text is opaque black. The blue of 0.8824 below is 225 of
    // 255, which makes the background a pale yellow.
    CZColor m_textColor{0, 0, 0, 1};
    CZColor m_backColor{1, 1, 0.8824f, 1};
};

// Moves the clock forward to a time.
class CZGotoTimeAction
    : public CZTabledParams<CZGotoTimeAction, CZOneShotAction<kZClassGotoTimeAction, kZTagGotoTimeAction>> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;

    void SetUp(CZClock* clock);
    // The stored time can differ from the argument by up to half a tenth: 2.34 is kept as 2.3. Do
    // not compare the two for equality.
    void SetTime(float seconds);  // rounded to tenths

private:
    CZEntityAddr m_clock;
    float m_time = 0;
};

// Starts and stops the clock.
class CZControlTimeAction : public CZStoppableAction<kZClassControlTimeAction, kZTagControlTimeAction> {
public:
    void Start(float late) override;
    void Stop() override;
};

// Downloads a further stream into the scene.
class CZDownloadZWSAction
    : public CZTabledParams<CZDownloadZWSAction,
                            CZOneShotAction<kZClassDownloadZWSAction, kZTagDownloadZWSAction>>,
      public IZDownloadRequester {
public:
    // Success has no value of its own, so the state alone cannot tell a finished download from one
    // that was never started.
    enum EZState : int { kZDownloadIdle = 0, kZDownloadRunning = 1, kZDownloadFailed = 2 };

    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    // Only an attach needs an object to replace. In any other mode, such as the default
    // kZReaderModeReplace, the action is valid without a parent.
    bool IsValid() const override { return m_mode != kZReaderModeAttach || m_parent.GetEntity(); }
    bool DependsOn(const CZEntity* entity, int paramId) const override;
    void UnlinkEntity(CZEntity* entity, int paramId) override;
    int GetOutputCount() const override { return m_parent.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_parent); }

    // IZDownloadRequester
    void OnStart(float value) override { m_progress = value; }
    // Neither data callback does anything, so this action takes nothing from the raw bytes or the
    // file. What it learns of the download comes through OnStart, OnStatus and OnAttached.
    void OnDataInMemory(const uint8_t* data, size_t size) override {}
    void OnDataInFile(const char* path) override {}
    void OnStatus(int status) override;
    // Fills the address that the caller owns, without a check of either side: target must not be
    // null, and an empty m_parent is passed on as it is.
    void GetAttachTarget(CZEntityAddr* target) override { target->CopyFrom(m_parent); }
    void OnAttached(CZObject* root) override;

private:
    void SetMode(int mode);
    void EndRequest(EZState state);

    CZString m_address;
    int m_mode = kZReaderModeReplace;
    bool m_option = false;
    float m_progress = 0;
    EZState m_state = kZDownloadIdle;
    // Kept apart from m_mode, because SetMode can change that one while a download begun under the
    // earlier mode still runs.
    int m_requestMode = kZReaderModeNone;  // of the download in progress
    CZEntityAddr m_parent;                 // the object that the stream replaces when it is attached
};

// Deletes an entity of the scene.
class CZDeleteAction : public CZOneShotAction<kZClassDeleteAction, kZTagDeleteAction> {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    // The same test gives the output count, so a valid action has exactly one output, and one
    // without a target has none.
    bool IsValid() const override { return m_target.GetEntity() != nullptr; }
    bool DependsOn(const CZEntity* entity, int paramId) const override;
    int GetOutputCount() const override { return m_target.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_target); }

    void SetUp(CZIOEntity* target);

private:
    CZEntityAddr m_target;
};
