/*
 * Draws measurements as lines with ticks and texts, in pixels. Each measurement sets up a matrix
 * whose x axis runs along its direction, then draws its chains one beyond the other at a growing
 * offset. For each segment the lines come first, then the value is formatted into a text picture,
 * whose size helps to decide where it goes. The current record, its place, the offset and the text
 * picture are passed between the methods as members, so the later steps rely on the order that
 * DrawMeasurement and DrawChain give them.
 */
#include "framework/dimension_renderer.h"

#include <algorithm>
#include <cmath>

#include "core/scalar.h"
#include "render_gl/graph_port.h"

namespace {

// Scale, shift and rotation leave z alone, so these depths reach the port unchanged, with texts
// slightly closer to -1 than lines.
constexpr float kLineDepth = -0.99f;
constexpr float kTextDepth = -0.99999f;
// Keeps the conversion to int in range; larger values are shown as 1000000000.
constexpr float kLargestFraction = 1e9f;

}  // namespace

// A format scale below 1 counts as 1, so FormatValue doesn't divide by zero.
CZDimensionRenderer::CZDimensionRenderer(const CZMeasurementSettings& settings)
    : m_settings(settings),
      m_halfTick(settings.stringHeight * settings.pixelsPerPoint * 0.5f),
      m_divisor(std::max(settings.formatScale, 1.0f)) {}

void CZDimensionRenderer::DrawMeasurement(IZGraphPort3D* port, const CZMeasurementRecord& record) {
    m_record = &record;
    m_place = CZVector2(record.x, record.y) * m_settings.scale + m_settings.origin;

    // Work in pixels, with x along the direction.
    port->LoadIdentity();
    port->Scale(2.0f / float(m_settings.width), 2.0f / float(m_settings.height), 1);
    port->Translate(m_place.x, m_place.y, 0);
    port->Rotate(std::atan2(record.direction.y, record.direction.x) / kZPi * 180, 0, 0, 1);

    float points = m_settings.pixelsPerPoint;
    float sign = record.positiveSide ? 1.0f : -1.0f;
    // With spacing 12, height 4 and 1.5 pixels per point, half a tick is 3, so the first chain
    // lies at 8 * 1.5 + 3 = 15 and the next at 33.
    m_offset = sign * ((m_settings.stringSpacing - m_settings.stringHeight) * points + m_halfTick);
    for (const CZDimensionChain& chain : record.chains) {
        DrawChain(port, chain);
        m_offset += sign * m_settings.stringSpacing * points;
    }
    port->LoadIdentity();
}

void CZDimensionRenderer::DrawChain(IZGraphPort3D* port, const CZDimensionChain& chain) {
    // In software, black texts are drawn as opaque pictures, with their own background.
    const CZColor& fontColor = m_settings.fontColor;
    bool isBlack = fontColor.r == 0 && fontColor.g == 0 && fontColor.b == 0;
    int pixelType = port->IsHardwareAccelerated() || !isBlack ? kZPixelRGBA : kZPixelRGB;
    auto line = [port](float x0, float y0, float x1, float y1) {
        port->Vertex3f(x0, y0, kLineDepth);
        port->Vertex3f(x1, y1, kLineDepth);
    };

    float previous = 0;
    for (size_t i = 0; i < chain.segments.size(); ++i) {
        const CZDimensionChain::Segment& segment = chain.segments[i];
        float start = segment.start * m_settings.scale, length = segment.length * m_settings.scale;
        float end = (segment.start + segment.length) * m_settings.scale;
        m_isPointMark = length == 0;

        // A point gets one tick towards the drawing, a segment a line between two ticks.
        port->BeginLines();
        port->SetColor(m_settings.tickColor);
        if (m_isPointMark) {
            bool isFirstHalf = m_record->side == kZDimensionLeft || m_record->side == kZDimensionTop;
            line(start, m_offset + (isFirstHalf ? -m_halfTick : m_halfTick), start, m_offset);
        } else {
            line(start, m_offset - m_halfTick, start, m_offset + m_halfTick);
            port->SetColor(m_settings.lineColor);
            line(start, m_offset, end, m_offset);
            port->SetColor(m_settings.tickColor);
            line(end, m_offset - m_halfTick, end, m_offset + m_halfTick);
        }
        port->End();

        // Must precede the placement, which measures the new text. A point shows its position, as
        // its length is zero.
        FormatValue(m_isPointMark ? segment.start : segment.length, pixelType);
        port->SetColor(fontColor);
        if (m_isPointMark) {
            // Indexed by the side constant, so the entries must follow the order of those values.
            constexpr Placement kBySide[] = {kBefore, kAbove, kAfter, kBelow};
            bool isAtTick = m_record->side == kZDimensionLeft || m_record->side == kZDimensionBottom;
            PlaceText(port, start, isAtTick ? m_offset - m_halfTick : m_offset, kBySide[m_record->side]);
        } else {
            float x = start;
            Placement placement = PlaceSegmentText(chain, i, previous, &x);
            PlaceText(port, x, m_offset, placement);
        }
        // It is 0 for the first segment and after a point mark, so neither attracts a text.
        previous = length;
    }
}

// Centres the text in its segment. If it doesn't fit there and a neighbour is much longer, the text goes over
// the neighbour.
CZDimensionRenderer::Placement CZDimensionRenderer::PlaceSegmentText(const CZDimensionChain& chain,
                                                                     size_t index, float previous,
                                                                     float* x) const {
    float length = chain.segments[index].length * m_settings.scale;
    float next = index + 1 < chain.segments.size() ? chain.segments[index + 1].length * m_settings.scale : 0;
    bool fits = length > float(m_text.GetWidth());
    // Take a text 30 wide and a length of 20. Neighbours of 100 and 40 set the limit at 25, so the
    // text moves to the longer one; 60 and 40 set it at 15, so it is centred although too wide.
    // Equal neighbours lead to the next one.
    if (fits || length > std::max(previous, next) * 0.25f) {
        *x += length / 2;
        return kCentered;
    }
    if (previous > next) return kAfter;
    *x += length;
    return kBefore;
}

void CZDimensionRenderer::PlaceText(IZGraphPort3D* port, float x, float y, Placement placement) {
    if (!m_text.GetPixels()) return;
    float textWidth = float(m_text.GetWidth()), ascent = float(m_text.GetAscent());
    float thirdAscent = float(m_text.GetAscent() / 3);

    if (m_isPointMark) {
        switch (placement) {
            case kBefore:
                x -= thirdAscent;
                y += textWidth + m_halfTick + 2;
                break;
            case kCentered:
                break;
            case kAfter:
                x -= thirdAscent;
                y -= 2;
                break;
            case kAbove:
                x -= m_halfTextWidth;
                y += 2;
                break;
            case kBelow:
                x -= m_halfTextWidth;
                break;
        }
    } else {
        // Texts against the direction are turned by 180 degrees.
        float sign = m_record->textOrientation ? 1.0f : -1.0f;
        if (placement == kCentered) {
            x -= sign * textWidth / 2;
            y += sign * 2;
        } else {
            x += sign * (placement == kAfter ? -textWidth : 2);
            y -= sign * (ascent - 2);
        }

        // Texts run from left to right or up and down.
        const CZVector2& direction = m_record->direction;
        // The offsets above use the width read before this turn. An exact diagonal isn't turned.
        if (std::abs(direction.y) > std::abs(direction.x))
            m_text.Rotate90((direction.y > 0) != m_record->textOrientation);
    }

    const CZVector2& direction = m_record->direction;
    // Repeats the matrix of DrawMeasurement by hand. That one uses only the angle of the
    // direction, this one its components, so the direction must have length 1 or texts drift from
    // their lines. Direction (0, 1) takes x 100, y 15 to (-15, 100) before the shift.
    CZVector3 position((direction.x * x - direction.y * y + m_place.x) * 2 / float(m_settings.width),
                       (direction.y * x + direction.x * y + m_place.y) * 2 / float(m_settings.height),
                       kTextDepth);
    port->DrawImage(m_text.GetBaselineX(), m_text.GetBaselineY(), m_text.GetWidth(), m_text.GetHeight(),
                    m_text.GetPixels(), m_text.GetPixelType(), position);
}

void CZDimensionRenderer::FormatValue(float value, int pixelType) {
    value /= m_divisor;
    CZString number;
    // The number of decimals after "M", otherwise the power of two of the denominator: 2 shows
    // 3.14159 as 3.14, or rounds to quarters.
    int digit = m_settings.fractionStyle.CharAt(2) - '0';
    if (m_settings.fractionStyle.CharAt(0) == 'M') {
        CZString format;
        format.Printf("%%.%df", digit);
        number.Printf(&format, double(value));
    } else {
        // Find the nearest fraction over a power of two, in lowest terms.
        float size = std::min(std::abs(value), kLargestFraction);
        int denominator = 1 << digit;
        // The test fails only for NaN, which thus becomes 0 instead of an undefined conversion.
        int whole = size >= 0 ? int(size) : 0;
        // With digit 4, 2.37 gives 0.37 * 16 + 0.5 = 6.42, so 6/16, reduced below to 3/8 and shown
        // as "2 3/8".
        int numerator = size >= 0 ? int((size - float(whole)) * float(denominator) + 0.5f) : 0;
        // Rounding can fill the whole: 2.98 gives 16/16 and is shown as 3.
        if (numerator == denominator) {
            ++whole;
            numerator = 0;
        }
        while (numerator && numerator % 2 == 0) {
            numerator /= 2;
            denominator /= 2;
        }
        // A negative value that rounds to 0 gets no minus sign.
        const char* sign = value < 0 && (whole || numerator) ? "-" : "";
        if (numerator) {
            number.Printf("%s%d %d/%d", sign, whole, numerator, denominator);
        } else {
            number.Printf("%s%d", sign, whole);
        }
    }

    // Texts are centred by their number; the unit follows to the right.
    int size = int(float(m_settings.fontHeight) * m_settings.pixelsPerPoint);
    auto render = [&](const CZString& text) {
        m_text.Clear();
        m_text.Set(m_settings.fontName.c_str(), kZTextRegular, size, text.c_str(), pixelType);
    };
    render(number);
    // Taken before the unit is added. Point marks above or below use it; centred segment texts use
    // the full width, unit included.
    m_halfTextWidth = float(m_text.GetWidth()) / 2;
    if (m_settings.unitSuffix.HasText()) {
        number.AddChar(' ');
        number.AppendString(m_settings.unitSuffix);
        render(number);
    }
}
