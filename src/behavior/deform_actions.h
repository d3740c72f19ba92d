// Actions that deform a shape under the mouse: a dent that is pressed in, or a bend.
//
// The deformer is created when the action starts. It is deleted some time after the action stops, once the
// shape is back at rest. Deformers need the rest shape of a geometry; if the geometry doesn't keep one, it
// gets a copy for that time.
#pragma once

#include "behavior/action_kinds.h"
#include "core/scalar.h"
#include "core/vectors.h"
#include "entity/param_table.h"
#include "entity/universe_event_handler.h"

class CZGeomModifier;
class CZGeometry;
class CZShape;

constexpr int kZParamPushActionRadius = 50008000;
constexpr int kZParamPushActionDistance = 50008001;
constexpr int kZParamPushActionDepth = 50008002;
constexpr int kZParamPushActionRate = 50008003;
constexpr int kZParamPushActionReleaseRate = 50008004;

constexpr int kZParamBendActionPivot = 50007000;
constexpr int kZParamBendActionDirection = 50007001;
constexpr int kZParamBendActionExtent = 50007004;
constexpr int kZParamBendActionRate = 50007005;
constexpr int kZParamBendActionBackRate = 50007006;
constexpr int kZParamBendActionMinAngle = 50007007;
constexpr int kZParamBendActionMaxAngle = 50007008;
constexpr int kZParamBendActionAxis = 50007009;

class CZDeformAction : public CZLinkedAction, public IZUniverseEventHandler {
public:
    void Reset() override;
    int WriteRefs(CZOStream& stream) override;
    int ReadRefs(CZIStream& stream) override;
    void Start(float late) override;
    void Stop() override;
    int GetOutputCount() const override { return m_shape.GetEntity() ? 1 : 0; }
    CZIOEntity* GetOutput(int index) const override { return ZGetLinked<CZIOEntity>(m_shape); }
    bool AcceptsCondition(int condition) const override { return condition == kZConditionRisingEdge; }
    int DefaultCondition() const override { return kZConditionRisingEdge; }
    void OnUniverseEvent(CZEntity* entity) override;

protected:
    CZShape* GetShape() const;
    // Creates a deformer for the shape with the settings of the action. Begin starts it.
    virtual CZGeomModifier* CreateDeformer() const = 0;
    virtual void Begin(CZGeomModifier* deformer) const = 0;
    // Returns whether the shape is already at rest.
    virtual bool Release(CZGeomModifier* deformer) const = 0;

    CZEntityAddr m_shape;

private:
    CZGeomModifier* GetDeformer() const;
    void KeepRestShape(CZGeometry* geometry);
    void Finish();

    CZEntityAddr m_deformer;
    CZEntityAddr m_geometry;  // the deformed geometry, even if the shape has another one by now
    bool m_releasing = false;
};

class CZPushSurfaceAction
    : public CZTabledParams<CZPushSurfaceAction, CZStoppableAction<kZClassPushSurfaceAction,
                                                                   kZTagPushSurfaceAction, CZDeformAction>> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void SetUp(CZShape* shape, float depth, float distance, float radius);

protected:
    CZGeomModifier* CreateDeformer() const override;
    void Begin(CZGeomModifier* deformer) const override;
    bool Release(CZGeomModifier* deformer) const override;

private:
    float m_radius = 0.2f;
    float m_distance = 0.2f;
    float m_depth = 0.2f;
    float m_rate = 0.5f;
    float m_releaseRate = 0.5f;
};

class CZBendDeformAction
    : public CZTabledParams<CZBendDeformAction, CZStoppableAction<kZClassBendDeformAction,
                                                                  kZTagBendDeformAction, CZDeformAction>> {
public:
    static const CZParamRow* FindParam(int id);
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    // Also sets the extent of the bend to the top of the shape.
    void SetShape(CZShape* shape);

protected:
    CZGeomModifier* CreateDeformer() const override;
    void Begin(CZGeomModifier* deformer) const override;
    bool Release(CZGeomModifier* deformer) const override;

private:
    void SetDirection(const CZVector3& direction);
    // The direction as the number of a box face; 6 for any other direction.
    int GetAxis() const;
    void SetAxis(int axis);

    CZVector3 m_pivot{0, 0, 0};
    CZVector3 m_direction{0, 0, 1};
    float m_minAngle = -kZTwoPi;
    float m_maxAngle = kZTwoPi;
    float m_extent = 0;
    float m_rate = 0.5f;
    float m_backRate = 0.5f;
};
