// How the physical description of a surface turns into the colours that OpenGL lights with, and back.
#pragma once

struct CZColor;

// Both clamp to [0, 1]; they undo each other where neither is at its end.
float ZShininessFromRoughness(float roughness);
float ZRoughnessFromShininess(float shininess);

// The plain derivation, for shaded and toon drawing. The luminosity is the part of the colour that shines
// by itself. The alphas of ambient, diffuse and emissive colour stay.
void ZDeriveLightingColors(const CZColor& color, float luminosity, float shininess, CZColor* ambient,
                           CZColor* diffuse, CZColor* specular, CZColor* emissive);

// Finds colour and luminosity from a diffuse and an emissive colour, by their strongest channel.
void ZColorFromGLColors(const CZColor& diffuse, const CZColor& emissive, CZColor* color, float* luminosity);
