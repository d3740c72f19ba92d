/*
 * Checks that an index buffer stores its indices in 1, 2 or 4 bytes each, as its largest index
 * needs, and that it holds whole lines or triangles when it grows, refuses input or is copied.
 */
#include "geometry/index_buffer.h"

#include <gtest/gtest.h>

TEST(IndexBuffer, KeepsIndicesInTheNarrowestElements) {
    struct Case {
        unsigned maxIndex;
        int width;
        int typeCode;
    };
    for (const Case& c : {Case{255, 1, 10}, Case{256, 2, 8}, Case{65535, 2, 8}, Case{65536, 4, 4}}) {
        SCOPED_TRACE(c.maxIndex);
        CZIndexBuffer lines(false);
        lines.SetMaxIndex(c.maxIndex);
        EXPECT_TRUE(lines.AddLine(0, c.maxIndex));
        // The limit comes from the width, not from the number given to SetMaxIndex: after 256, the
        // first refused index is 65536.
        EXPECT_EQ(lines.AddLine(ZIndexWidthMax(c.width) + 1, 0), c.width == 4);  // 4 bytes: wraps to 0
        CZIndexBufferView view;
        view.changeCounter = 7;
        lines.Export(&view);
        EXPECT_EQ(view.byteSize, size_t(lines.GetCount() * c.width));
        EXPECT_EQ(view.elementType, c.typeCode);
        EXPECT_EQ(view.changeCounter, 7);
        EXPECT_EQ(lines.GetAt(1), c.maxIndex);

        // Setting the same width keeps the contents, and another width drops them.
        lines.SetMaxIndex(c.maxIndex);
        EXPECT_FALSE(lines.IsEmpty());
        lines.SetMaxIndex(c.width == 1 ? 1000 : 1);
        lines.Export(&view);
        EXPECT_EQ(view.data, nullptr);
        EXPECT_EQ(view.primitiveCount, 0);
    }
}

TEST(IndexBuffer, GrowsInWholePrimitives) {
    CZIndexBuffer lines(false);
    lines.AddLine(1, 2);
    EXPECT_EQ(lines.GetCapacity(), 16u);
    CZIndexBuffer triangles(true);
    triangles.SetFromList({1, 2, 3, 4, 5, 6, 7, 8, 9});
    EXPECT_EQ(triangles.GetCapacity(), 9u);
    triangles.Reserve(0);
    EXPECT_EQ(triangles.GetCapacity(), 9u);
    triangles.Reserve(20);
    // 30 indices are ten whole triangles. A capacity of just 20 would end inside the seventh.
    EXPECT_EQ(triangles.GetCapacity(), 30u);
    EXPECT_EQ(triangles.GetAt(8), 9u);

    // A list with an incomplete triangle is refused. Triangles with an index that is too large are left out.
    triangles.SetFromList({1, 2, 3, 4, 5, 6, 7});
    EXPECT_TRUE(triangles.IsEmpty());
    triangles.SetMaxIndex(255);
    // Only the second triangle is dropped, because 300 doesn't fit in one byte.
    triangles.SetFromList({1, 2, 3, 300, 5, 6});
    EXPECT_EQ(triangles.GetPrimitiveCount(), 1);
    // The line buffer takes over the width of one byte along with the indices 1, 2 and 3.
    lines.Assign(triangles);
    EXPECT_EQ(lines.GetWidth(), 1);
    EXPECT_EQ(lines.GetAt(2), 3u);
}
