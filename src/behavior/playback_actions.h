// Actions that play something over time: an animation, a movie or a sound.
#pragma once

#include "behavior/action_kinds.h"
#include "behavior/action_util.h"
#include "entity/param_table.h"
#include "material/movie_renderer.h"

class CZMovie;
class CZSound;

// The driver's own parameters, as parameters of the action.
constexpr int kZParamPlayAnimInterp = 50014000;
constexpr int kZParamPlayAnimEndModes = 50014001;
constexpr int kZParamPlayAnimAdditive = 50014002;
constexpr int kZParamPlayAnimSpeed = 50014003;
constexpr int kZParamPlayAnimWeight = 50014004;
constexpr int kZParamPlayAnimRelative = 50014005;
constexpr int kZParamPlayAnimExcluded = 50014006;

constexpr int kZParamPlaySoundLoop = 50009000;
constexpr int kZParamPlaySoundVolume = 50009001;
constexpr int kZParamPlaySoundPan = 50009002;

// Plays an animation driver, forwards or backwards, until the driver ends.
class CZPlayAnimAction : public CZClassOf<CZLinkedAction, kZClassPlayAnimAction, kZTagPlayAnimAction> {
public:
    void Reset() override;
    int GetParamType(int id) const override;
    bool IsParamAnimatable(int id) const override;
    bool GetParamBool(int id) override;
    void SetParamBool(int id, bool value) override;
    int GetParamLong(int id, int qualifier) override;
    void SetParamLong(int id, int qualifier, int value) override;
    float GetParamFloat(int id, int qualifier) override;
    void SetParamFloat(int id, int qualifier, float value) override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void StartReverse() override { m_play.Start(false, 0); }
    // Continue from the present position, or start anew if the driver isn't running or has ended.
    void Resume() override { ResumeTowards(true); }
    void ResumeReverse() override { ResumeTowards(false); }
    // Also halts the driver when another action started it.
    void Stop() override;
    void Pause() override;
    void GoToStart() override;
    void GoToEnd() override;
    float GetDuration() const override;
    bool IsRunning() const override { return m_play.IsRunning(); }
    bool IsPaused() const override;
    bool DependsOn(const CZEntity* entity, int paramId) const override;
    int GetInputCount() const override { return GetDriver() ? 1 : 0; }
    CZIOEntity* GetInput(int index) const override;
    int GetOutputCount() const override { return m_target.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_target); }
    bool AcceptsStartMode(int startMode) const override { return true; }
    bool AcceptsStopMode(int stopMode) const override { return true; }
    bool IsTimed() const override { return true; }
    void RestoreInitialState() override;
    bool NeedsProcessorPass() const override { return true; }

    // The driver is deactivated until the action plays it.
    void SetDriver(CZAnimDriver* driver);
    CZAnimDriver* GetDriver() const { return m_play.GetDriver(); }

private:
    void Link(CZAnimDriver* driver);
    void ResumeTowards(bool forward);
    void ApplyInGroup(void (CZAnimDriver::*apply)());
    // The parameter that the animation changes. For a pose mixer, it is that of the object.
    CZEntity* GetDrivenParam(int* paramId) const;

    CZDriverPlay m_play{this};
    CZEntityAddr m_target;
    CZSavedParam m_before;
};

// Plays media that other entities may also show or play.
class CZMediaAction : public CZLinkedAction {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    bool IsPaused() const override { return m_paused; }
    int GetInputCount() const override { return m_media.GetEntity() ? 1 : 0; }
    CZIOEntity* GetInput(int index) const override { return ZGetLinked<CZIOEntity>(m_media); }
    bool AcceptsStartMode(int startMode) const override { return true; }
    bool AcceptsStopMode(int stopMode) const override;
    int DefaultStopMode() const override { return kZStopStop; }
    bool IsTimed() const override { return true; }

protected:
    // The data map lists the action as a user, so that a merged stream can replace the media.
    void SetMedia(CZDataMap* media);

    CZEntityAddr m_media;
    bool m_paused = false;
};

// Plays a movie in step with the clock.
class CZPlayMovieAction
    : public CZTabledClass<CZPlayMovieAction, CZMediaAction, kZClassPlayMovieAction, kZTagPlayMovieAction> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void Resume() override;
    void Stop() override;
    void Pause() override;
    float GetDuration() const override;
    bool IsRunning() const override;
    void OnClockStarted() override;
    void OnClockStopped() override;
    bool NeedsProcessorPass() const override { return true; }

    void SetUp(CZMovie* movie);
    // Replaces the movie; the play continues.
    void SetMovie(CZMovie* movie);
    CZMovie* GetMovie() const;

private:
    CZMovieRenderer* GetRenderer() const { return ZGetLinked<CZMovieRenderer>(m_renderer); }
    CZMovieRenderer* NeedRenderer();

    CZEntityAddr m_renderer;
    bool m_loop = true;
    float m_bufferValue = 1;
};

// Plays a sound. Sounds are only audible while the clock runs; one started before then begins with the clock.
class CZPlaySoundAction
    : public CZTabledClass<CZPlaySoundAction, CZMediaAction, kZClassPlaySoundAction, kZTagPlaySoundAction> {
public:
    static const CZParamRow* FindParam(int id);
    void Reset() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int ReadRefs(CZIStream& stream) override;

    void Start(float late) override;
    void Resume() override;
    void Stop() override;
    void Pause() override;
    void GoToStart() override;
    float GetDuration() const override;
    bool IsRunning() const override;
    void OnClockStarted() override;
    void OnClockStopped() override;

    void SetUp(CZSound* sound);
    void SetSound(CZSound* sound);
    CZSound* GetSound() const;
    void SetVolume(float volume);  // 0 to 1
    void SetPan(float pan);        // -1 left to 1 right
    // Stops the sound if this action started it, unless another one plays it, too.
    void EndPlay();

private:
    enum EZPlaySoundState { kZSoundStopped, kZSoundStarted, kZSoundPaused };

    // The sound if it is audible now, otherwise null.
    CZSound* GetAudible() const;
    void ApplyLevels(CZSound* sound) const;

    float m_volume = 1;
    float m_pan = 0;
    bool m_loop = false;
    EZPlaySoundState m_wanted = kZSoundStopped;  // the last request
    bool m_startPending = false;
    float m_pendingLate = 0;
};
