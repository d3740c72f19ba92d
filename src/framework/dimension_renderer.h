// Draws the dimension chains of measurements. One picture is reused for each text in turn.
#pragma once

#include "framework/measurement_settings.h"
#include "image/text_image.h"

class CZDimensionRenderer {
public:
    explicit CZDimensionRenderer(const CZMeasurementSettings& settings);

    void DrawMeasurement(IZGraphPort3D* port, const CZMeasurementRecord& record);
    // Renders the text of a length in drawing units.
    void FormatValue(float value, int pixelType);
    const CZTextImage& GetText() const { return m_text; }

private:
    // The position of a text relative to its point.
    enum Placement { kBefore = 0, kCentered = 1, kAfter = 2, kAbove = 3, kBelow = 4 };

    void DrawChain(IZGraphPort3D* port, const CZDimensionChain& chain);
    void PlaceText(IZGraphPort3D* port, float x, float y, Placement placement);
    Placement PlaceSegmentText(const CZDimensionChain& chain, size_t index, float previous, float* x) const;

    const CZMeasurementSettings& m_settings;
    float m_halfTick;
    float m_divisor;
    CZTextImage m_text;
    float m_halfTextWidth = 0;

    // The measurement being drawn.
    const CZMeasurementRecord* m_record = nullptr;
    CZVector2 m_place{0, 0};  // in pixels from the middle of the image
    float m_offset = 0;       // of the present chain, in pixels from the measured line
    bool m_isPointMark = false;
};
