// Tables of values, to which keys of animations can refer.
//
//     auto palette = std::make_shared<CZFloatPalette>();
//     palette->Append(2.5f);
//     map->SetPalette(palette);
#pragma once

#include <vector>

#include "core/status.h"
#include "core/vectors.h"
#include "entity/identified_class.h"

class CZIStream;
class CZOStream;

class CZPalette : public CZKindOf<CZIdentifiedClass, kZClassPalette> {
public:
    virtual int Write(CZOStream& stream) const = 0;
    virtual int Read(CZIStream& stream) = 0;  // appends to the existing values
};

template <class T, EZClassId kClassId>
class CZValuePalette : public CZKindOf<CZPalette, kClassId> {
public:
    int Write(CZOStream& stream) const override;
    int Read(CZIStream& stream) override;

    int Append(const T& value);  // returns its index
    // Searches from an index; -1 when not found.
    int Find(const T& value, int start = 0) const;
    T GetValue(int index) const;  // zero when out of range

private:
    std::vector<T> m_values;
};

using CZFloatPalette = CZValuePalette<float, kZClassFloatPalette>;
using CZVct3Palette = CZValuePalette<CZVector3, kZClassVct3Palette>;

// Geometries were never stored in palettes.
class CZGeomPalette : public CZKindOf<CZPalette, kZClassGeomPalette> {
public:
    int Write(CZOStream&) const override { return kZDone; }
    int Read(CZIStream&) override { return kZDone; }
};
