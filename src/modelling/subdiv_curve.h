// A polyline of control points, optionally refined into a smooth curve that passes through all of them.
//
// The control points are the geometry's vertices, in order of creation; a separate list gives their order
// along the curve.
#pragma once

#include <vector>

#include "geometry/curve.h"

class CZOrientation;

// The access under which the refined points are up to date.
constexpr unsigned kZCurveReadPolyline = 0x00080000;

constexpr int kZParamCurveLevel = 10303000;
constexpr int kZParamCurveClosed = 10303001;

class CZSubdivCurve : public CZTabledClass<CZSubdivCurve, CZCurve, kZClassSubdivCurve, kZTagSubdivCurve> {
public:
    void Reset() override;
    bool IsCopyable() const override { return true; }
    void CopyEntityDataFrom(CZEntity* source) override;
    void CopyFrom(CZEntity* source) override;
    static const CZParamRow* FindParam(int id);
    void ClearCustomParams() override;
    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;

    void RemoveVertices(const std::vector<int>& vertices) override;
    void Draw(CZObject* owner, const CZCameraOptions& options, IZGraphPort3D* port) override;
    void Subdivide(int unused, int enable) override;
    bool CanSubdivide() override;
    bool Simplify(const std::vector<int>* vertices, float maxAngle, float percent) override;
    void ReverseDirection() override;
    void BeginAccess(unsigned mode) override;
    void EndAccess() override;
    // place is the position along the curve, not the index of a vertex.
    int InsertVertices(int count, int place) override;
    void FreeVertexData() override;

    void GetPointAtLength(float length, CZVector3* point) override;
    void GetTangentAtLength(float length, int side, CZVector3* tangent) override;
    void GetPointAndTangentAtLength(float length, int side, CZVector3* point, CZVector3* tangent) override;
    void FindNearestLength(const CZVector3& point, float* length) override;
    void GetPointAtParam(float param, CZVector3* point) override;
    void GetTangentAtParam(float param, int side, CZVector3* tangent) override;
    void GetPointAndTangentAtParam(float param, int side, CZVector3* point, CZVector3* tangent) override;
    void FindNearestParam(const CZVector3& point, float* param) override;
    float MoveParamByLength(float param, float distance, bool forward) override;
    float GetLengthBetween(float param1, float param2, bool forward) override;
    void GetPlaneNormal(CZVector3* normal) override;
    bool IsClosed() override { return m_closed; }

    // Finds the control point nearest to a point: its vertex, its place along the curve, and whether the
    // point lies before it.
    virtual void FindNearestSegment(const CZVector3& point, int* vertex, int* place, bool* before);

    // Control points in their order along the curve; the origin for a place out of range.
    int GetOrderedVertexCount() const { return int(m_order.size()); }
    CZVector3 GetOrderedVertex(int place) const;
    // The length of the curve up to a control point, as a fraction of the whole.
    float GetOrderedVertexLength(int place);
    void AppendControlPoint(const CZVector3& position, int* vertex = nullptr);

    // A frame on the curve, for sweeps; its x axis points along the curve. length is a fraction of the whole.
    void EvaluateFrame(float length, CZVector3* position, CZOrientation* orientation);

protected:
    void SetClosed(bool on);

private:
    // A point on the refined polyline: its piece, the length up to the start of the piece, and the length up
    // to the point. The index after the last piece means a point beyond the end.
    struct Spot {
        int piece = 0;
        float before = 0;
        float length = 0;
    };
    // The nearest point of the polyline.
    struct Nearest {
        int piece = 0;
        float distance = 0;  // from the start of the piece
    };

    void CopyCurveData(const CZSubdivCurve& source);
    void UpdatePolyline();
    void MarkCachesStale();
    std::vector<CZVector3> GetControlPoints(bool rest) const;

    float WrapParam(float param) const;
    Spot LocateLength(float length) const;
    Spot LocateParam(float param) const;
    bool HasLength() const { return m_points.size() >= 2 && m_totalLength > 0; }
    // The first piece after a control point, and the length up to it.
    int GetFirstPiece(int place) const;
    float GetLengthTo(int place) const { return m_lengthsTo[GetFirstPiece(place)]; }
    CZVector3 GetPointAt(const Spot& spot) const;
    CZVector3 GetTangentAt(const Spot& spot, int side) const;
    Nearest FindNearestPiece(const CZVector3& point) const;

    std::vector<int> m_order;
    int m_level = 0;
    bool m_closed = false;

    std::vector<CZVector3> m_points;  // the refined polyline
    std::vector<float> m_lengths;     // of its pieces
    std::vector<float> m_lengthsTo;   // the length up to each of its points
    float m_totalLength = 0;
    int m_refinedLevel = 0;  // a segment has 2 to this power pieces
    bool m_polylineStale = true;
    CZVector3 m_planeNormal;
    bool m_normalStale = true;
};
