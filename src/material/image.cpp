/*
 * Loads a picture from a file, from an address or from pixels kept from the stream, and gives it
 * to a graph port as a texture. The pixels lie in counted buffers that images share: m_buffer
 * holds a reference to the picture shown, m_stored another to the pixels from the stream. When
 * m_needsUpdate is set, EnsureLoaded reads the file at once or starts a download, whose data and
 * final status arrive through the callbacks. m_downloadState decides whether arriving data is
 * still accepted. An old buffer must be released before TakeBuffer sets a new one.
 */
#include "material/image.h"

#include <utility>

#include "core/failure_report.h"
#include "core/paths.h"
#include "core/status.h"
#include "entity/entity_addr.h"
#include "entity/media_url.h"
#include "entity/universe_mgr.h"
#include "material/texture_buffer.h"
#include "render_gl/graph_port.h"

// Unload has to run here, while DropTextureUse of this class can still be reached; in the base
// destructor it would be too late. It also cancels a running download, which would otherwise call
// a destroyed requester.
CZImage::~CZImage() {
    Unload();
    ReleaseStored();
}

void CZImage::Reset() {
    Unload();
    ReleaseStored();
    m_source.Free();
    CZImageMap::Reset();
}

void CZImage::CopyFrom(CZEntity* source) {
    auto* other = static_cast<CZImage*>(source);
    ClearCustomParams();
    CopyBaseDataFrom(other);
    Unload();
    CopyFileNameFrom(*other);
    m_bySource = other->m_bySource;
    m_source = other->m_source;
    m_rayTrace = other->m_rayTrace;
    m_needsUpdate = other->m_needsUpdate;
    // TakeBuffer takes over a reference, so one is added for this image first. Texture ids aren't
    // copied; the first bind fetches them from the shared buffer.
    if (other->m_buffer) other->m_buffer->AddRef();
    TakeBuffer(other->m_buffer);
    if (other->m_stored) other->m_stored->AddRef();
    ReleaseStored();
    m_stored = other->m_stored;
    m_storedName = other->m_storedName;
}

// An image from an address is stored as the address alone, without pixels.
bool CZImage::SupportsStreamMode(int mode) const {
    return !(m_bySource && mode == kZUpdateStreamMode) && CZImageMap::SupportsStreamMode(mode);
}

// ---- Properties of the picture

bool CZImage::IsLoaded() const {
    return m_buffer && m_buffer->IsLoaded();
}

bool CZImage::IsDownloadPending() const {
    // This ends as soon as a buffer arrives, whereas GetLoadState reports a pending picture until
    // OnStatus has come.
    return !m_buffer && m_downloadState == kZRequestStarted;
}

int CZImage::GetLoadState() const {
    if (m_needsUpdate || (m_bySource && m_downloadState == kZRequestStarted)) return kZPicturePending;
    return m_buffer ? kZPictureLoaded : kZNoPicture;
}

bool CZImage::HasPixels() const {
    return m_buffer && m_buffer->GetPixels();
}

int CZImage::GetWidth() const {
    return m_buffer ? m_buffer->GetWidth() : 0;
}

int CZImage::GetHeight() const {
    return m_buffer ? m_buffer->GetHeight() : 0;
}

int CZImage::GetPixelType() const {
    return m_buffer ? m_buffer->GetType() : 0;
}

// An image without a picture counts as opaque white: both alpha limits are 1, and so are all parts
// of the average colour.
float CZImage::GetMinAlpha() const {
    return m_buffer ? m_buffer->GetMinAlpha() : 1;
}

float CZImage::GetMaxAlpha() const {
    return m_buffer ? m_buffer->GetMaxAlpha() : 1;
}

void CZImage::GetColor(bool loadFirst, CZColor* color) {
    // For an address this may only start the download, and the colour is still white then.
    if (loadFirst) EnsureLoaded();
    *color = m_buffer ? m_buffer->GetAverageColor() : CZColor(1, 1, 1, 1);
}

CZImageBuffer* CZImage::GetImageBuffer() {
    return m_buffer;
}

bool CZImage::CanReplace(const CZImage& loaded) const {
    // Images with the same pixels share one buffer, so comparing the pointers is enough.
    return !loaded.m_stored || loaded.m_stored == m_stored;
}

// ---- Loading

void CZImage::EnsureLoaded() {
    if (!m_needsUpdate || m_buffer) return;
    if (!m_bySource)
        LoadFromFile();
    else if (Download() == kZBusy)
        return;
    // Cleared after a failure too, so a missing picture isn't tried again at every call, but only
    // once something like Reload sets the flag again.
    m_needsUpdate = false;
}

void CZImage::LoadFromFile() {
    Unload();
    CZString path;
    GetFramework()->GetFolderPath(m_fileName.c_str(), &path);
    // A file on disk takes precedence over the pixels from the stream. If there is neither, the
    // image stays without a buffer, and nothing is reported.
    if (path.FileExists()) {
        TakeBuffer(GetFramework()->GetTextureBufferFromFile(path.c_str(), nullptr));
    } else if (m_stored && ShowsStored()) {
        // m_stored keeps its own reference, and TakeBuffer needs another.
        m_stored->AddRef();
        TakeBuffer(m_stored);
    }
}

bool CZImage::ShowsStored() const {
    // Stored pixels count only under the name they came with. If they came as a.png and the name
    // is now b.png, they stay in memory but aren't shown.
    return !m_bySource && ZCompareStrings(m_fileName.c_str(), m_storedName.c_str()) == 0;
}

void CZImage::TakeStored(CZTextureBuffer* buffer) {
    ReleaseStored();
    if (buffer->IsLoaded()) {
        // The caller's reference goes to TakeBuffer or is released below, so m_stored needs one of
        // its own. A buffer that failed to load isn't stored.
        buffer->AddRef();
        m_stored = buffer;
    }
    if (ShowsStored())
        TakeBuffer(buffer);
    else
        GetFramework()->ReleaseTextureBuffer(buffer);
}

void CZImage::ReleaseStored() {
    if (m_stored) GetFramework()->ReleaseTextureBuffer(std::exchange(m_stored, nullptr));
}

int CZImage::Download() {
    if (m_downloadState == kZRequestStarted) return kZBusy;
    Unload();
    if (!m_source.HasText()) return kZFailed;

    // Only the page can resolve a relative address.
    if (ZIsRelativePath(m_source.c_str()) &&
        ZFailed(GetFramework()->ResolveURL(m_source.c_str(), &m_resolvedAddress)))
        m_resolvedAddress.Free();
    // Covers addresses that are absolute as well as those that couldn't be resolved.
    if (!m_resolvedAddress.HasText()) m_resolvedAddress = m_source;

    // Another image may have loaded it already.
    if (CZTextureBuffer* present = GetFramework()->FindTextureBuffer(m_resolvedAddress.c_str())) {
        // No request is started, so the state stays kZRequestNew and no callback follows.
        TakeBuffer(present);
        return kZDone;
    }
    // Set before the request, because the callbacks ignore data in any other state, and data could
    // arrive while DownloadFile is still running.
    m_downloadState = kZRequestStarted;
    const int status = GetFramework()->DownloadFile(m_resolvedAddress.c_str(), kZMediaImage, false, this);
    if (ZFailed(status)) {
        // Otherwise every later attempt would return kZBusy.
        m_downloadState = kZRequestNew;
        ZReportFailure(std::string(m_resolvedAddress.c_str()) + " can't be used for a picture", true);
    }
    return status;
}

void CZImage::OnDataInMemory(const uint8_t* data, size_t size) {
    if (m_downloadState != kZRequestStarted || !data) return;
    ReleaseBuffer();
    // The buffer is registered under the resolved address, the same name that Download looks up,
    // so other images can find it.
    TakeBuffer(GetFramework()->GetTextureBufferFromMemory(m_resolvedAddress.c_str(), data, size, false));
}

void CZImage::OnDataInFile(const char* path) {
    if (m_downloadState != kZRequestStarted || !path || !*path) return;
    ReleaseBuffer();
    // The path only says where the data lies; the buffer is still named after the address.
    TakeBuffer(GetFramework()->GetTextureBufferFromFile(m_resolvedAddress.c_str(), path));
}

void CZImage::OnStatus(int status) {
    m_downloadState = status;
    m_needsUpdate = false;
    // TakeBuffer drops a buffer that couldn't be loaded, so this covers unreadable data as well as
    // none.
    if (!m_buffer && status != kZRequestCancelled)
        ZReportFailure(std::string(m_resolvedAddress.c_str()) + " gives no picture", true);
}

void CZImage::GetAttachTarget(CZEntityAddr* target) {
    if (target) target->Detach();
}

void CZImage::TakeBuffer(CZTextureBuffer* buffer) {
    if (buffer && !buffer->IsLoaded()) {
        GetFramework()->ReleaseTextureBuffer(buffer);
        buffer = nullptr;
    }
    // The old pointer is overwritten without being released, so m_buffer must be null by now or
    // its reference is lost.
    m_buffer = buffer;
    ++m_changeCounter;
    GetFramework()->SetModified();
}

void CZImage::ReleaseBuffer() {
    if (!m_buffer) return;
    GetFramework()->ReleaseTextureBuffer(m_buffer);
    m_buffer = nullptr;
    ++m_changeCounter;
    GetFramework()->SetModified();
}

void CZImage::Unload() {
    if (m_downloadState == kZRequestStarted) GetFramework()->CancelDownloadsOf(this);
    // Reset after the cancel, so that a status reported during it doesn't remain. m_needsUpdate
    // isn't set here; a caller who wants the picture back must do that.
    m_downloadState = kZRequestNew;
    m_resolvedAddress.Free();
    // The buffer counts the users of its textures, so release those first.
    CZImageMap::Unload();
    ReleaseBuffer();
}

// ---- The source of the picture

int CZImage::SetFileName(const char* name) {
    SetFileNameAndMarkLoaded(name);
    SetStreamMode(kZUpdateStreamMode, true);
    LoadFromFile();
    // Returned even if no picture was found; IsLoaded tells whether there is one.
    return kZDone;
}

void CZImage::SetNameFromSource(bool bySource) {
    if (bySource == m_bySource) return;
    // Has to come before EnsureLoaded, which goes by the new flag and name. SetBySource alone
    // leaves the picture shown as it is.
    SetBySource(bySource);
    Unload();
    m_needsUpdate = true;
    if (m_stored && !bySource) EnsureLoaded();  // its pixels are kept in memory
}

void CZImage::SetBySource(bool bySource) {
    if (bySource == m_bySource) return;
    ++m_changeCounter;
    m_bySource = bySource;
    if (bySource)
        SetFileNameText(m_source.GetFileName());
    else if (m_stored)
        SetFileNameText(m_storedName.c_str());
}

void CZImage::SetSource(const char* address) {
    // Setting the same address again does nothing; Reload fetches it anew. Null counts as empty.
    if (ZCompareStrings(address ? address : "", m_source.c_str()) == 0) return;
    SetSourcePath(address);
    Reload();
}

void CZImage::Reload() {
    Unload();
    m_needsUpdate = true;
    // Otherwise loading waits until someone calls EnsureLoaded.
    if (GetFramework()->IsInteractive()) EnsureLoaded();
}

void CZImage::SetSourcePath(const char* address) {
    if (!address) address = "";
    if (ZCompareStrings(address, m_source.c_str()) == 0) return;
    m_source = address;
    ++m_changeCounter;
    if (m_bySource) SetFileNameText(m_source.GetFileName());
}

void CZImage::SetRayTraceFlag(bool on) {
    if (on == m_rayTrace) return;
    ++m_changeCounter;
    m_rayTrace = on;
}

// ---- Drawing

bool CZImage::ShareTexture(bool hardware, bool mipMapped) {
    if (!m_buffer->HasTextureId(hardware, mipMapped)) return false;
    // Each use counted here is given back by DropTextureUse. Callers come here only while their
    // own id is -1, so an image isn't counted twice for one kind of texture.
    m_buffer->AddTextureUse(hardware, mipMapped);
    SetTextureId(hardware, mipMapped, m_buffer->GetTextureId(hardware, mipMapped));
    return true;
}

bool CZImage::AddTexture(bool hardware, bool mipMapped, int id) {
    if (id == -1) return false;
    // The buffer gets the id first; ShareTexture then finds it there and counts this image as a
    // user.
    m_buffer->SetTextureId(hardware, mipMapped, id);
    return ShareTexture(hardware, mipMapped);
}

bool CZImage::BindTexture(int key, IZGraphPort3D* port, bool mipMapped) {
    if (!m_buffer) return false;
    const bool hardware = port->IsHardwareAccelerated();
    // The image's own id is tried first, then the buffer's, and only then is a texture created.
    if (GetTextureId(hardware, mipMapped) == -1 && !ShareTexture(hardware, mipMapped)) {
        const int width = m_buffer->GetWidth(), height = m_buffer->GetHeight(), type = m_buffer->GetType();
        if (width <= 0 || height <= 0) return false;
        const int id =
            port->CreateTexture(width, height, m_buffer->GetPixels(), type, ZPixelTypeChannelCount(type),
                                mipMapped, port->HasCapability(kZPortAnyTextureSize));
        if (!AddTexture(hardware, mipMapped, id)) return false;
    }
    if (port->BindTexture(key, GetTextureId(hardware, mipMapped)) < 0) return false;
    port->SetTextureBorderColor(m_buffer->GetBorderColor());
    return true;
}

bool CZImage::EnsureCubeMapTexture(IZGraphPort3D* port, bool mipMapped) {
    if (!m_buffer) return false;
    const bool hardware = port->IsHardwareAccelerated();
    if (GetTextureId(hardware, mipMapped) != -1 || ShareTexture(hardware, mipMapped)) return true;

    // Six square faces, stacked vertically.
    const int size = m_buffer->GetWidth(), type = m_buffer->GetType();
    // A picture of 256 x 1536 fits, as 1536 / 6 is 256. The remainder is tested too, because 1537
    // / 6 also gives 256 in whole numbers.
    if (size < 1 || m_buffer->GetHeight() % 6 != 0 || m_buffer->GetHeight() / 6 != size) return false;
    return AddTexture(hardware, mipMapped,
                      port->CreateCubeTexture(size, m_buffer->GetPixels(), type, ZPixelTypeChannelCount(type),
                                              mipMapped, false));
}

bool CZImage::DropTextureUse(bool hardware, bool mipMapped) {
    // True when the last user is gone, and the caller must then have the texture released. The
    // buffer must still be present, or the use can't be given back.
    return m_buffer && m_buffer->ReleaseTextureUse(hardware, mipMapped) == 0;
}

void CZImage::DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) {
    if (m_buffer)
        port->DrawPixels(m_buffer->GetWidth(), m_buffer->GetHeight(), m_buffer->GetPixels(),
                         m_buffer->GetType(), position);
}
