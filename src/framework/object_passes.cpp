/*
 * Works out how each object of a view takes part in the frame and draws it through the graphics
 * port. A first walk over the objects tests visibility, stores the result as the drawn mark on the
 * object, and classifies by transparency. The later passes for edges, transparent objects and
 * texts rely on that mark and on the shared lists, so they must not run before it. Small scope
 * objects set the transform and port states and undo them on exit. Tooltips are gathered during
 * the passes and drawn by a separate call, which has to come after them.
 */
#include "framework/object_passes.h"

#include "framework/viewer_set.h"
#include "geometry/mesh_surface.h"
#include "material/image_map.h"
#include "material/material.h"
#include "modelling/text_geometry.h"
#include "render_gl/graph_port.h"
#include "scene/auto_projection.h"
#include "scene/box_helpers.h"
#include "scene/camera.h"
#include "scene/clip_box.h"
#include "scene/full_ks.h"
#include "scene/image_object.h"
#include "scene/shape.h"
#include "scene/shape_shader.h"

// An object falls into exactly one class, and the passes choose by it. The header declares this
// enum ahead with int as its base, so the base must stay the same here.
enum EZObjectClass : int {
    kNoGeometry,  // a shape without a visible geometry
    kOpaque,
    kTransparent,
    kTooTransparent,  // invisible
    kNotAShape,
    kBackText,   // on the screen, behind transparent objects
    kFrontText,  // on the screen, in front of everything
};

namespace {

// Both limits are transparencies, where 0 is solid and 1 is invisible. If even the densest point
// of an object is above this one, nothing of it is worth drawing.
constexpr float kBarelyVisible = 0.99f;
constexpr float kMostOnPrints = 0.5f;

// Takes the highest and lowest transparency found on an object. A picture with clear holes and
// solid parts has most 1 and least 0, so it counts as transparent although some points are solid.
// With 1 and 0.995 even the densest point exceeds 0.99, and the object is too transparent.
EZObjectClass ClassifyTransparency(float most, float least) {
    if (most < kZBarelyTransparent) return kOpaque;
    return least > kBarelyVisible ? kTooTransparent : kTransparent;
}

const CZGeometry* GetGeometry(const CZObject* object) {
    return object->IsShape() ? static_cast<const CZShape*>(object)->GetGeometry() : nullptr;
}

// An object without a geometry gives false for every class, so callers can ask this about lights,
// cameras or images too.
bool IsGeometry(const CZObject* object, int classId) {
    const CZGeometry* geometry = GetGeometry(object);
    return geometry && geometry->IsKindOf(classId);
}

// Only these show a tooltip while they aren't drawn themselves.
bool ShowsHiddenTooltip(const CZObject* object) {
    // ZIsObjectVisible refuses 3D cursors in every view and groups outside internal views, so they
    // don't get the drawn mark there. Without this exception their tooltips would be lost.
    return object->IsCompositeObject() || object->Is3DCursor();
}

// Smooth lines are blended with the picture behind them.
void SetSmoothLines(IZGraphPort3D* port, bool on, bool wasBlending) {
    // Turning smoothing off must not end the blending of a transparent pass that is still running,
    // so the caller passes the state it found before.
    port->SetTransparency(on || wasBlending);
    on ? port->EnableLineSmooth(false) : port->DisableLineSmooth();
    on ? port->EnablePointSmooth(false) : port->DisablePointSmooth();
}

}  // namespace

int ZGetDrawnViewMode(const CZCameraOptions& options) {
    const int viewMode = options.camera->GetViewMode();
    return viewMode == kZViewRayTraced ? options.worldViewMode : viewMode;
}

bool ZIsObjectSelected(const CZObject* object) {
    // The state may be missing, so it is tested before it is asked.
    return object->HasSelectedParams() || (object->GetKS() && object->GetKS()->HasSelectedParams());
}

// ---- One object, in all kinds of passes

bool ZIsObjectVisible(const CZCameraOptions& options, CZObject* object, bool selected, bool internalView) {
    // Pass 0 draws the picture; other passes are picks. Several rules below apply to only one of
    // the two.
    const bool isMainPass = options.passIndex == 0;
    if (!object->IsVisible()) return false;
    // A pick skips objects that aren't pickable, but in an internal view they can still be picked.
    if (!internalView && !isMainPass && !object->HasFlag(kZObjectPickable)) return false;
    if (object->IsBillboard() && !options.camera->IsInWorld()) return false;
    if (options.HasDisplayFlag(kZDisplaySelectedOnly) && !selected) return false;

    // A 3D cursor never counts as visible here, whatever the display flags are. Groups and bones,
    // two lines on, do so in internal views.
    if (object->Is3DCursor()) return false;
    if (object->IsLight() && !options.HasDisplayFlag(kZDisplayLights)) return false;
    if (object->IsCamera() && !options.HasDisplayFlag(kZDisplayCameras)) return false;
    if ((object->IsBone() || object->IsCompositeObject()) && !internalView) return false;

    // Next to a traced picture, OpenGL draws only the objects that the ray tracer has marked for it.
    if (isMainPass && options.noOverlay && !object->HasMark(kZMarkInShapeList)) return false;
    if (isMainPass && options.camera->GetViewMode() == kZViewRayTraced && !object->HasMark(kZMarkRayTraced))
        return false;
    return options.camera->IsShapeInView(object);
}

// The result is null if the object has no material and the options have no default, so callers
// test it before use.
CZMaterial* ZGetObjectMaterial(const CZCameraOptions& options, CZObject* object) {
    CZMaterial* material = object->GetMaterial();
    return material ? material : options.defaultMaterial;
}

// Each branch leaves one matrix on the stack, and a billboard adds a second. The destructor pops
// the same number, so a change here needs its counterpart there.
CZObjectPlace::CZObjectPlace(const CZCameraOptions& options, CZObject* object, IZGraphPort3D* port)
    : m_options(options), m_object(object), m_port(port) {
    // For picking, the object stays where the last frame showed it.
    if (options.passIndex == 0 && object->IsImageObject())
        static_cast<CZImageObject*>(object)->UpdatePlacement(options.camera, port);
    if (!object->GetKS()) {
        // Without a state there is no transform to apply, but the push is still needed to balance
        // the pop at the end.
        port->PushMatrix();
    } else if (object->IsCamera()) {
        static_cast<CZCamera*>(object)->PushCameraTransform(port);
    } else {
        object->GetKS()->PushTransform(port);
    }
    if (!object->IsBillboard()) return;

    // Billboards are drawn straight onto the screen.
    options.camera->RestoreProjection(port);
    // The identity goes on top of the object's own matrix, so that the object's transform doesn't
    // move what is placed in screen coordinates.
    port->PushMatrix();
    port->LoadIdentity();
}

// Undoes the constructor in reverse: first the projection and the identity matrix of a billboard,
// then the object's own matrix.
CZObjectPlace::~CZObjectPlace() {
    if (m_object->IsBillboard()) {
        // A pick has a projection of its own, which covers only part of the view.
        const bool isPick = m_options.passIndex != 0;
        m_options.camera->ApplyProjection(m_port, !isPick);
        m_port->PopMatrix();
    }
    m_port->PopMatrix();
}

// The clip box is reached through the camera, but visibility belongs to the shape that owns it. If
// the camera has no clip box, or its first owner isn't a shape, nothing changes.
void ZShowClipBox(CZCamera* camera, bool on) {
    CZClipBox* clipBox = camera->GetClipBox();
    CZEntity* owner = clipBox ? clipBox->GetFirstOwner() : nullptr;
    if (auto* shape = ZCastTo<CZShape>(owner)) shape->SetFlag(kZObjectVisible, on);
}

// Only these four states are saved. Code that changes others, such as smooth shading or culling,
// must reset them itself, as DrawSortedObjects does.
CZPortStates::CZPortStates(IZGraphPort3D* port)
    : m_port(port),
      m_lighting(port->IsLighting()),
      m_colorMaterial(port->IsColorMaterial()),
      m_transparency(port->IsTransparency()),
      m_depthWrite(port->IsDepthWrite()) {}

CZPortStates::~CZPortStates() {
    m_port->SetLighting(m_lighting);
    m_port->SetColorMaterial(m_colorMaterial);
    m_port->SetTransparency(m_transparency);
    m_depthWrite ? m_port->EnableDepthWrite() : m_port->DisableDepthWrite();
}

// ---- How an object takes part

bool ZIsBatchedMode(int viewMode) {
    return viewMode == kZViewFlat || viewMode == kZViewHiddenLine;
}

// The options, the viewer set and the lists are kept by reference, so they must outlive this
// object.
CZObjectPasses::CZObjectPasses(const CZViewerSet& viewerSet, const CZCameraOptions& options,
                               IZGraphPort3D* port, CZObjectLists* lists)
    : m_viewerSet(viewerSet),
      m_options(options),
      m_camera(options.camera),
      m_port(port),
      m_lists(*lists),
      m_internalView(ZIsInternalView(options)) {}

bool CZObjectPasses::TestVisibility(CZObject* object) {
    // Selection is looked up only if the view is limited to selected objects, because
    // ZIsObjectVisible ignores it otherwise.
    const bool selected = m_options.HasDisplayFlag(kZDisplaySelectedOnly) && ZIsObjectSelected(object);
    const bool visible = ZIsObjectVisible(m_options, object, selected, m_internalView);
    // The mark is written for hidden objects as well; otherwise one left from an earlier frame
    // would let later passes draw them.
    object->SetMark(kZMarkDrawn, visible);
    return visible;
}

// Selected objects stand out only in the default mode of internal views. DrawEdges and
// DrawTransparent can use the plain material, because DrawImmediate skips them in that mode.
CZMaterial* CZObjectPasses::ChooseMaterial(CZObject* object) const {
    if (m_internalView && m_camera->GetViewMode() == kZViewDefault && ZIsObjectSelected(object))
        return m_viewerSet.GetContrastMaterial();
    return ZGetObjectMaterial(m_options, object);
}

// The order of the tests matters. Billboards come first, so that texts get their own passes even
// in the default mode. Images and selection infos have their own source of transparency and must
// be caught before the general shape rules.
EZObjectClass CZObjectPasses::ClassifyObject(CZObject* object, const CZMaterial* material) const {
    if (object->IsBillboard()) {
        CZGeometry* text = static_cast<CZShape*>(object)->GetGeometry();
        return text->GetParamLong(kZParamTextLayer, 0) == kZTextLayerBack ? kBackText : kFrontText;
    }
    // Everything else is opaque in the default mode, so there is nothing left for a transparent
    // pass.
    if (m_camera->GetViewMode() == kZViewDefault) return kOpaque;
    if (object->IsImageObject()) {
        CZImageMap* image = static_cast<CZImageObject*>(object)->GetImage();
        if (image) image->EnsureLoaded();  // a changed text has no alpha before
        // Alpha is opacity, so the two ends swap: the lowest alpha gives the highest transparency.
        // Alphas from 0.2 to 0.7 become most 0.8 and least 0.3.
        return image ? ClassifyTransparency(1 - image->GetMinAlpha(), 1 - image->GetMaxAlpha()) : kOpaque;
    }
    if (object->IsSelectionInfo()) {
        if (!material) return kOpaque;
        float transmission = material->GetTransmission();
        return ClassifyTransparency(material->GetMaxTransparency(transmission),
                                    material->GetMinTransparency(transmission));
    }
    if (!object->IsShape()) return kNotAShape;

    if (!GetGeometry(object)) return kNoGeometry;
    // A clip box is drawn as opaque whatever its material says.
    if (IsGeometry(object, kZClassClipBox)) return kOpaque;
    float transparency = object->GetEffectiveTransparency();
    // A material can turn the one transparency of the object into a range, for example with a
    // picture that has holes. Without a material both ends are the same value.
    float most = material ? material->GetMaxTransparency(transparency) : transparency;
    float least = material ? material->GetMinTransparency(transparency) : transparency;
    const EZObjectClass result = ClassifyTransparency(most, least);
    // Prints leave out nearly invisible objects.
    bool isPrint = m_port->GetKind() == kZPortMemory;
    // The highest transparency decides. On a print, a transparent object with most at 0.6 is left
    // out, and one at 0.4 is still drawn.
    return result == kTransparent && isPrint && most >= kMostOnPrints ? kTooTransparent : result;
}

bool CZObjectPasses::UsesLighting(CZObject* object, const CZMaterial* material) const {
    if (!GetGeometry(object) || IsGeometry(object, kZClassParticleSystem)) return false;
    // Glowing shapes and portals count as light sources too. With no source of any kind, lighting
    // stays off.
    if (m_viewerSet.GetLights().empty() && m_viewerSet.GetEmitterShapes().empty() &&
        m_viewerSet.GetPortalShapes().empty()) {
        return false;
    }
    // An object without a material is treated as shaded. The view mode can override what the
    // material asks for.
    int model = ZResolveDrawStyle(m_camera->GetViewMode(), m_options.worldViewMode,
                                  material ? material->GetLightingModel() : int(kZModelShaded));
    // Toon materials are lit only by shader programs; the fixed pipeline draws them without
    // lighting.
    return model == kZModelShaded || (model == kZModelToon && m_port->UsesShaderPipeline());
}

bool CZObjectPasses::WantsSmoothEdges(const CZObject* object) const {
    int mode = m_camera->GetAntialiasingMode();
    return mode == kZCameraSmoothEdges ||
           (mode == kZCameraSmoothMarkedEdges && object->HasFlag(kZObjectSmoothEdges));
}

bool CZObjectPasses::UsesEdgeSmoothing(CZObject* object, EZListMode mode) const {
    if (m_port->SupportsMultisample()) return false;  // multisampling smooths everything
    // Smoothing is for lines, so a pass that draws only surfaces or only gathers tooltips doesn't
    // need it.
    if (!WantsSmoothEdges(object) || (mode != kWhole && mode != kEdgesOnly)) return false;
    if (object->IsSelectionInfo() || IsGeometry(object, kZClassCurve)) return true;
    return IsGeometry(object, kZClassSurface) && !IsGeometry(object, kZClassClipBox);
}

// ---- One object

void CZObjectPasses::DrawObject(const CZCameraOptions& options, CZObject* object, CZMaterial* material,
                                float transparency) {
    // The place comes first and lasts to the end of the method, so the faces and the separate line
    // pass share one transform.
    CZObjectPlace place(options, object, m_port);
    if (material) material->SetupGL(m_port, transparency);
    ZApplyAutoProjection(object, material);
    object->Draw(options, m_port);
    if (!HasLinePass(object, material)) return;
    // The line pass works on a copy, so the sub-pass setting can't reach the next object.
    CZCameraOptions lineOptions = options;
    lineOptions.edgeSubPass = 1;
    object->Draw(lineOptions, m_port);
}

// GLSL programs draw the outlines of flat surfaces together with the faces. The fixed pipeline draws them in
// a separate pass; the batched passes do that for all objects.
bool CZObjectPasses::HasLinePass(CZObject* object, const CZMaterial* material) const {
    // Picks and shader programs need no extra line pass, and without a material there is no
    // lighting model to ask.
    if (m_port->UsesShaderPipeline() || m_options.passIndex != 0 || !material) return false;
    if (!IsGeometry(object, kZClassMeshSurface) || IsGeometry(object, kZClassClipBox) ||
        object->IsBillboard())
        return false;
    int model = material->GetLightingModel();
    // Only a view that follows the materials can mix styles, so here each flat or hidden-line
    // object needs its own outline pass.
    return ZGetDrawnViewMode(m_options) == kZViewByMaterial &&
           (model == kZModelFlat || model == kZModelHiddenLine);
}

// Editors draw their own tooltips.
void CZObjectPasses::AddTooltip(CZObject* object) {
    // The tooltip is read as a C string, and an empty one is skipped. The list is not emptied by
    // drawing, so it gathers entries for as long as this object lives.
    if (!m_internalView && *object->GetTooltip()) m_tooltips.Append(object);
}

void CZObjectPasses::DrawTooltips() {
    const bool testedDepth = m_port->IsDepthTest();
    // The depth test is switched back on only if it was on before.
    if (testedDepth) m_port->DisableDepthTest();
    for (CZObject* object : m_tooltips) object->DrawTooltip(m_options, m_port);
    if (testedDepth) m_port->EnableDepthTest();
}

// ---- Immediate passes

void CZObjectPasses::DrawImmediate(const CZObjectPtrFArray& objects) {
    const bool hasEffects = m_camera->GetViewMode() != kZViewDefault;
    // This must be the first pass: it sets the drawn marks and fills the text lists that the next
    // ones read. Its result saves a second walk over the objects when nothing is transparent.
    const bool hasTransparent = DrawOpaque(objects);
    if (hasEffects) DrawEdges(objects);
    DrawListSolid(m_lists.backTexts);
    if (hasEffects && hasTransparent) DrawTransparent(objects);
    DrawListSolid(m_lists.frontTexts);
}

// Keeps texts for later passes. Returns whether there are transparent objects.
bool CZObjectPasses::DrawOpaque(const CZObjectPtrFArray& objects) {
    bool hasTransparent = false;
    m_lists.backTexts.RemoveAll();
    m_lists.frontTexts.RemoveAll();
    for (CZObject* object : objects) {
        if (!TestVisibility(object)) {
            if (ShowsHiddenTooltip(object)) AddTooltip(object);
            continue;
        }
        CZMaterial* material = ChooseMaterial(object);
        const EZObjectClass objectClass = ClassifyObject(object, material);
        if (objectClass == kTransparent) hasTransparent = true;
        if (objectClass == kBackText) m_lists.backTexts.Add(object);
        if (objectClass == kFrontText) m_lists.frontTexts.Add(object);
        // Transparent objects and texts wait for their own passes, while lights, cameras and other
        // objects that aren't shapes are drawn along with the opaque ones.
        if (objectClass != kOpaque && objectClass != kNotAShape) continue;
        m_port->SetLighting(UsesLighting(object, material));
        DrawObject(m_options, object, material, 0);
        AddTooltip(object);
    }
    // The loop leaves the lighting and textures of its last object behind, so both are cleared for
    // the next pass.
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
    return hasTransparent;
}

void CZObjectPasses::DrawEdges(const CZObjectPtrFArray& objects) {
    int antialiasing = m_camera->GetAntialiasingMode();
    // Multisampling already smooths the edges, so drawing them again would only cost time.
    if (m_port->SupportsMultisample() ||
        (antialiasing != kZCameraSmoothEdges && antialiasing != kZCameraSmoothMarkedEdges))
        return;

    // Draws the edges a second time, blended over the finished faces. Depth is still tested, so
    // hidden edges stay hidden, but not written, so the soft borders of the lines don't block what
    // is drawn later.
    CZCameraOptions edgeOptions = m_options;
    edgeOptions.edgeOnly = true;
    m_port->SetTransparency(true);
    m_port->EnableLineSmooth(false);
    m_port->DisableDepthWrite();
    for (CZObject* object : objects) {
        if (!object->HasMark(kZMarkDrawn)) continue;
        CZMaterial* material = ZGetObjectMaterial(m_options, object);
        if (!IsInEdgePass(object, material)) continue;
        m_port->SetLighting(UsesLighting(object, material));
        DrawObject(edgeOptions, object, material, object->GetEffectiveTransparency());
    }
    m_port->SetLighting(false);
    m_port->EnableDepthWrite();
    m_port->DisableLineSmooth();
    // The states are set to fixed values instead of restored, so this pass expects blending to be
    // off and depth writing on when it starts.
    m_port->SetTransparency(false);
}

bool CZObjectPasses::IsInEdgePass(CZObject* object, const CZMaterial* material) const {
    if (object->IsBillboard() || !WantsSmoothEdges(object)) return false;
    float transparency = object->GetEffectiveTransparency();
    if (material && material->GetMinTransparency(transparency) > kBarelyVisible) return false;
    if (object->IsSelectionInfo() || IsGeometry(object, kZClassSubdivCurve)) return true;
    if (!IsGeometry(object, kZClassSurface)) return false;

    // On shaded transparent surfaces, a smoothed edge would show as a second layer.
    int viewMode = m_camera->GetViewMode();
    bool isShaded = viewMode == kZViewShaded || (viewMode == kZViewByMaterial && material &&
                                                 material->GetLightingModel() == kZModelShaded);
    // A shaded surface gets the edge pass only if even its most transparent point counts as
    // opaque. Surfaces in other styles get it up to the limit of 0.99 tested above.
    return !isShaded || !material || material->GetMaxTransparency(transparency) < kZBarelyTransparent;
}

void CZObjectPasses::DrawTransparent(const CZObjectPtrFArray& objects) {
    m_lists.transparent.RemoveAll();
    m_lists.transparent.Reserve(objects.GetCount());
    for (CZObject* object : objects) {
        // DrawOpaque only reports that there are transparent objects, not which, so they are
        // classified again here.
        if (object->HasMark(kZMarkDrawn) &&
            ClassifyObject(object, ZGetObjectMaterial(m_options, object)) == kTransparent)
            m_lists.transparent.Add(object);
    }
    // Blending depends on order: a far object must already be in the picture when a nearer one is
    // laid over it.
    ZSortObjectsByCameraDistance(&m_lists.transparent, m_camera);

    m_port->SetTransparency(true);
    // The sort is by whole objects. If they wrote depth, parts of objects that overlap or enclose
    // each other could vanish.
    m_port->DisableDepthWrite();
    DrawObjectList(m_lists.transparent);
    m_port->SetTransparency(false);
    m_port->EnableDepthWrite();
}

// Draws what is solid of a basket or a plant whose picture has holes. Without this, its far side would show
// on the near one.
void CZObjectPasses::DrawOpaquePoints(CZObject* object, CZMaterial* material) {
    const float transparency = object->GetEffectiveTransparency();
    // The solid pass is worthwhile only if some point is opaque. Leaves cut out by a picture have
    // such points; evenly tinted glass has none and is only blended.
    if (!material || !IsGeometry(object, kZClassMeshSurface) ||
        material->GetMinTransparency(transparency) >= kZBarelyTransparent)
        return;
    // Depth is written for the solid points alone, so the blended drawing that follows is hidden
    // behind them but still shows through the holes. Afterwards depth writing is off again, as the
    // transparent pass needs it.
    m_port->EnableDepthWrite();
    m_port->SetOpaqueOnly(true);
    DrawObject(m_options, object, material, transparency);
    m_port->SetOpaqueOnly(false);
    m_port->DisableDepthWrite();
}

void CZObjectPasses::DrawObjectList(const CZObjectPtrFArray& list) {
    for (CZObject* object : list) {
        CZMaterial* material = ZGetObjectMaterial(m_options, object);
        m_port->SetLighting(UsesLighting(object, material));
        // The solid points must come before the blended whole, because they supply the depth it is
        // tested against.
        DrawOpaquePoints(object, material);
        DrawObject(m_options, object, material, object->GetEffectiveTransparency());
        AddTooltip(object);
    }
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
}

// ---- Batched passes

void CZObjectPasses::DrawBatched(const CZObjectPtrFArray& objects) {
    // Sorting sets the marks and refills all lists, so it has to precede the drawing.
    SortObjects(objects);
    DrawSortedObjects();
}

void CZObjectPasses::SortObjects(const CZObjectPtrFArray& objects) {
    for (CZObjectPtrFArray* list :
         {&m_lists.opaqueMeshes, &m_lists.transparent, &m_lists.invisible, &m_lists.others}) {
        list->RemoveAll();
        list->Reserve(objects.GetCount());
    }
    m_lists.backTexts.RemoveAll();
    m_lists.frontTexts.RemoveAll();

    for (CZObject* object : objects) {
        if (!TestVisibility(object)) {
            // Hidden groups and cursors enter this list without the drawn mark, only for their
            // tooltips. Whoever draws the list must therefore check the mark.
            if (ShowsHiddenTooltip(object)) m_lists.others.Add(object);
            continue;
        }
        switch (ClassifyObject(object, ZGetObjectMaterial(m_options, object))) {
            case kOpaque: {
                // Only meshes get their surfaces and edges in separate passes. Clip boxes and
                // other opaque objects are drawn whole.
                bool isMesh = IsGeometry(object, kZClassMeshSurface) && !IsGeometry(object, kZClassClipBox);
                (isMesh ? m_lists.opaqueMeshes : m_lists.others).Add(object);
                break;
            }
            case kTransparent:
                m_lists.transparent.Add(object);
                break;
            case kTooTransparent:
                // These are never drawn, but they are kept because their tooltips still show.
                m_lists.invisible.Add(object);
                break;
            case kNotAShape:
                m_lists.others.Add(object);
                break;
            case kBackText:
                m_lists.backTexts.Add(object);
                break;
            case kFrontText:
                m_lists.frontTexts.Add(object);
                break;
            case kNoGeometry:
                break;
        }
    }
    ZSortObjectsByCameraDistance(&m_lists.transparent, m_camera);
}

void CZObjectPasses::DrawSortedObjects() {
    // Restores lighting, blending and depth writing at the end of the method, including the depth
    // writing that is switched off halfway.
    CZPortStates states(m_port);
    m_port->SetLighting(false);
    m_port->SetColorMaterial(false);
    m_port->SetSmoothShading(false);

    // All opaque surfaces fill the depth buffer before the first edge is drawn, so an edge is
    // hidden by any surface in front of it, not just by those drawn earlier.
    DrawListSolid(m_lists.opaqueMeshes, kSurfacesOnly);
    // The tooltips of transparent objects are gathered here, because the pass that draws them
    // later adds none.
    DrawListSolid(m_lists.transparent, kTooltipsOnly);
    DrawListSolid(m_lists.invisible, kTooltipsOnly);
    DrawListSolid(m_lists.others);

    m_port->DisableDepthWrite();
    DrawListSurfacesAndEdges(m_lists.opaqueMeshes, kEdgesOnly);
    DrawListSolid(m_lists.backTexts);
    if (m_lists.transparent.GetCount() > 0) {
        // This inner scope ends the blending before the front texts are drawn.
        CZPortStates opaqueStates(m_port);
        m_port->SetTransparency(true);
        DrawListSurfacesAndEdges(m_lists.transparent, kWhole);
    }
    DrawListSolid(m_lists.frontTexts);

    m_port->UnbindAllTextures();
    // Smooth shading and culling aren't among the saved states, so they are set to fixed values by
    // hand.
    m_port->SetSmoothShading(true);
    m_port->SetCulling(false);
}

void CZObjectPasses::DrawListSolid(const CZObjectPtrFArray& list, EZListMode mode) {
    const bool wasBlending = m_port->IsTransparency();
    for (CZObject* object : list) {
        if (object->HasMark(kZMarkDrawn) && mode != kTooltipsOnly) {
            const bool isSmooth = UsesEdgeSmoothing(object, mode);
            if (isSmooth) SetSmoothLines(m_port, true, wasBlending);
            DrawObject(m_options, object, ChooseMaterial(object), object->GetEffectiveTransparency());
            if (isSmooth) SetSmoothLines(m_port, false, wasBlending);
        }
        // Objects with the mark get their tooltip in every mode, so an object must go through this
        // method only once per frame, or its tooltip is listed twice.
        if (object->HasMark(kZMarkDrawn) || ShowsHiddenTooltip(object)) AddTooltip(object);
    }
    m_port->SetLighting(false);
    m_port->UnbindAllTextures();
}

void CZObjectPasses::DrawListSurfacesAndEdges(const CZObjectPtrFArray& list, EZListMode mode) {
    CZCameraOptions passOptions = m_options;
    const bool wasBlending = m_port->IsTransparency();
    for (CZObject* object : list) {
        if (!object->HasMark(kZMarkDrawn)) continue;
        CZObjectPlace place(m_options, object, m_port);
        // In the edges-only mode the surfaces are already in the picture. Otherwise each object
        // gets its faces and then its edges before the next one starts, which keeps the order from
        // back to front.
        if (mode != kEdgesOnly && IsGeometry(object, kZClassSurface)) {
            passOptions.edgeSubPass = 0;
            object->Draw(passOptions, m_port);
        }
        // This is set for each object, on or off, so smoothing never carries over from the one
        // before.
        SetSmoothLines(m_port, UsesEdgeSmoothing(object, mode), wasBlending);
        passOptions.edgeSubPass = 1;
        object->Draw(passOptions, m_port);
    }
    SetSmoothLines(m_port, false, wasBlending);
    m_port->UnbindAllTextures();
}
