// A material as a set of numbered parameters, those of its texture placement included.
#include <algorithm>
#include <iterator>

#include "entity/param_table.h"
#include "material/material.h"

namespace {

// Parameters that only old pages use. They have fixed values.
constexpr int kParamFixedLarge = 20001020;
// Reads as 1, and the parameter after it as false. Their rows return constants and are marked as
// not settable, so no field backs them and the record doesn't store them.
constexpr int kParamFixedOne = 20001021;
constexpr int kParamFixedOff = 20001022;

// Pages number the lighting models from 0, in a different order.
constexpr int kModelsOfPages[] = {kZModelShaded, kZModelToon, kZModelWireframe, kZModelFlat,
                                  kZModelHiddenLine};

// Searches kModelsOfPages for the model and returns its index, the reverse of the lookup in the
// row for the lighting model. kZModelFlat is 5 in the program and 3 on a page.
int GetPageModel(int model) {
    for (int i = 0; i < int(std::size(kModelsOfPages)); ++i)
        if (kModelsOfPages[i] == model) return i;
    // A model that pages have no number for, such as 4, is reported as 0, which stands for
    // kZModelShaded.
    return 0;
}

// Parameters of the texture's placement.
template <auto get, auto set>
constexpr CZParamRow Placement(int id) {
    // The member pointers are template parameters, so these lambdas need no capture and can be
    // template arguments of ZParam themselves.
    constexpr auto getValue = [](CZMaterial& material) { return (material.GetPlacement().*get)(); };
    // The type of the value stays open, because the setters of the placement take different types.
    constexpr auto setValue = [](CZMaterial& material, const auto& value) {
        (material.GetPlacement().*set)(value);
    };
    return ZParam<getValue, setValue>(id);
}

}  // namespace

// Looks up the row that gives access to one parameter. Most rows go through the setters of the
// class, so that a value set by number is clamped and counted as a change like any other. The
// silhouette, joint point and spare flags have no setter, and their rows hand out a reference to
// the field. A new parameter that must survive saving also needs a place in WriteData and
// ReadData.
const CZParamRow* CZMaterial::FindParam(int id) {
    using T = CZMaterial;
    using P = CZTexturePlacement;
    // The flag alone isn't enough, since the model must support explicit colours too: with the
    // flag on, model 2 allows setting and model 5 doesn't. Otherwise the lighting colours are
    // results of the derivation, not inputs.
    constexpr auto hasOwnColors = [](const T& self) {
        return self.m_explicitColors && self.IsExplicitColorModel();
    };
    // The diffuse colour has no row of its own; the row for the colour reaches it through
    // GetActiveColor while the colours are explicit. A page's lighting model is clamped to the
    // entries of kModelsOfPages, so 7 selects kZModelHiddenLine and -1 selects kZModelShaded. The
    // limit 4 in that row must grow with the array.
    static constexpr CZParamRow kRows[] = {
        ZParam<&T::GetAmbient, &T::SetExplicitAmbient>(kZParamMaterialAmbient).SettableIf<hasOwnColors>(),
        ZParamWithoutValue(kZParamMaterialUnused, kZParamTypeColor).SettableIf<hasOwnColors>(),
        ZParam<&T::GetSpecular, &T::SetExplicitSpecular>(kZParamMaterialSpecular).SettableIf<hasOwnColors>(),
        ZParam<&T::GetEmissive, &T::SetExplicitEmissive>(kZParamMaterialEmissive).SettableIf<hasOwnColors>(),
        ZParam<&T::GetShininess, &T::SetShininess>(kZParamMaterialShininess).NotSettable(),
        ZParam<&T::GetActiveColor, &T::SetActiveColor>(kZParamMaterialColor),
        ZParam<&T::GetLuminosity, &T::SetLuminosity>(kZParamMaterialLuminosity),
        ZParam<&T::GetTransmission, &T::SetTransmission>(kZParamMaterialTransmission),
        ZParam<[](const T& self) { return GetPageModel(self.m_lightingModel); },
               [](T& self, int model) { self.SetLightingModel(kModelsOfPages[std::clamp(model, 0, 4)]); }>(
            kZParamMaterialLightingModel),
        ZParam<&T::HasExplicitColors, &T::SetExplicitColors>(kZParamMaterialExplicitColors),
        ZParam<&T::GetToonAngle, &T::SetToonAngle>(kZParamMaterialToonAngle),
        ZParam<&T::GetOutlineColor, &T::SetOutlineColor>(kZParamMaterialOutlineColor),
        ZParam<&T::GetOutlineWidth, &T::SetOutlineWidth>(kZParamMaterialOutlineWidth),
        ZParam<&T::GetOutlineOffset, &T::SetOutlineOffset>(kZParamMaterialOutlineOffset),
        ZParam<[](const T& self) { return self.m_transient; }, &T::SetTransientFlag>(
            kZParamMaterialTransient),
        ZParam<[](T& self) -> bool& { return self.m_silhouette; }>(kZParamMaterialSilhouette),
        ZParam<[](T& self) -> bool& { return self.m_jointPoints; }>(kZParamMaterialJointPoints),
        ZParam<&T::GetGloss, &T::SetGloss>(kZParamMaterialGloss),
        ZParam<[](T& self) -> bool& { return self.m_spare; }>(kZParamMaterialSpare),
        ZParam<[](const T&) { return 1e9f; }>(kParamFixedLarge).NotSettable(),
        ZParam<[](const T&) { return 1.0f; }>(kParamFixedOne).NotSettable(),
        ZParam<[](const T&) { return false; }>(kParamFixedOff).NotSettable(),
        ZParam<&T::GetRoughness, &T::SetRoughness>(kZParamMaterialRoughness),
        ZParam<&T::IsDoubleLayer, &T::SetDoubleLayer>(kZParamMaterialDoubleLayer),
        ZParam<&T::GetTopColor, &T::SetTopColor>(kZParamMaterialTopColor),
        ZParam<&T::GetReflectionLevel, &T::SetReflectionLevel>(kZParamMaterialReflectionLevel),
        ZParam<&T::GetTopWeight, &T::SetTopWeight>(kZParamMaterialTopWeight),
        ZParam<&T::GetKind, &T::SetKind>(kZParamMaterialKind),
        ZParam<&T::IsEnvironmentMapOn, &T::SetEnvironmentMapOn>(kZParamMaterialEnvironmentMap),
        ZParam<&T::GetEmitterIntensity, &T::SetEmitterIntensity>(kZParamMaterialEmitterIntensity),
        ZParam<&T::GetEmitterRange, &T::SetEmitterRange>(kZParamMaterialEmitterRange),
        ZParam<&T::IsEmitterOn, &T::SetEmitterOn>(kZParamMaterialEmitterOn),
        ZParam<&T::GetEmitterType, &T::SetEmitterType>(kZParamMaterialEmitterKind),
        ZParam<&T::GetEmitterSoftness, &T::SetEmitterSoftness>(kZParamMaterialEmitterSoftness),
        ZParam<&T::GetRayTraceFlag, &T::SetRayTraceFlag>(kZParamMaterialRayTrace),
        ZParam<&T::GetBaseRoughness, &T::SetBaseRoughness>(kZParamMaterialBaseRoughness),
        ZParam<&T::GetExtraVector, &T::SetExtraVector>(kZParamMaterialExtraVector),
        ZParam<&T::GetExtraScale, &T::SetExtraScale>(kZParamMaterialExtraScale),
        ZParam<&T::GetExtraWeight, &T::SetExtraWeight>(kZParamMaterialExtraWeight),

        Placement<&P::IsEnabled, &P::SetEnabled>(kZParamTextureEnabled),
        Placement<&P::GetTextureMode, &P::SetTextureMode>(kZParamTextureMode),
        Placement<&P::IsTiledHorizontally, &P::SetTileHorizontally>(kZParamTextureTileHorizontally),
        Placement<&P::IsTiledVertically, &P::SetTileVertically>(kZParamTextureTileVertically),
        ZParam<[](const T& self) { return self.m_placement.GetUVProjection() == kZUVSphereMapping; },
               [](T& self, bool on) { self.m_placement.SetSphereMapping(on); }>(kZParamTextureSphereMapping),
        Placement<&P::GetPosition, &P::SetPosition>(kZParamTexturePosition),
        Placement<&P::GetOrientation, &P::SetOrientation>(kZParamTextureOrientation),
        Placement<&P::GetScale, &P::SetScale>(kZParamTextureScale),
        Placement<&P::IsSmooth, &P::SetSmooth>(kZParamTextureSmooth),
        Placement<&P::IsMipMapped, &P::SetMipMapped>(kZParamTextureMipMap),
        Placement<&P::GetUVProjection, &P::SetUVProjection>(kZParamTextureUVProjection),
        Placement<&P::GetProjectionAxis, &P::SetProjectionAxis>(kZParamTextureProjectionAxis),
    };
    // Only static storage lets the table be a template argument.
    return ZFindParam<kRows>(id);
}
