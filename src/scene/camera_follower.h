// Processors that go with the camera through which the user looks. The viewer set hands them a new one when
// the view switches.
#pragma once

class CZCamera;

class IZCameraFollower {
public:
    virtual CZCamera* GetFollowedCamera() const = 0;
    virtual void FollowCamera(CZCamera* camera) = 0;  // null for none

protected:
    ~IZCameraFollower() = default;
};
