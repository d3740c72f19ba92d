// Converts the physical description of a surface to the colours for OpenGL lighting, and back.
#pragma once

struct CZColor;

// Both clamp to [0, 1], and are each other's inverse except at the limits.
float ZShininessFromRoughness(float roughness);
float ZRoughnessFromShininess(float shininess);

// The plain derivation, for shaded and toon drawing. The luminosity is the share of the colour that is
// emitted. The alphas of the ambient, diffuse and emissive colours don't change.
void ZDeriveLightingColors(const CZColor& color, float luminosity, float shininess, CZColor* ambient,
                           CZColor* diffuse, CZColor* specular, CZColor* emissive);

// Finds colour and luminosity from a diffuse and an emissive colour, by their strongest channel.
void ZColorFromGLColors(const CZColor& diffuse, const CZColor& emissive, CZColor* color, float* luminosity);
