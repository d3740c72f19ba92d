// Implemented by processors that follow the camera the user looks through. The viewer set passes them the new
// camera when the view switches.
#pragma once

class CZCamera;

class IZCameraFollower {
public:
    virtual CZCamera* GetFollowedCamera() const = 0;
    virtual void FollowCamera(CZCamera* camera) = 0;  // null for none

protected:
    ~IZCameraFollower() = default;
};
