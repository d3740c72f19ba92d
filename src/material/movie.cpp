/*
 * Opens a movie from a local file, an address or bytes of a stream into m_buffer, and shows its
 * current frame as a texture or as pixels. Changing the source only drops the old buffer and sets
 * m_needsUpdate; EnsureLoaded does the opening later. A GIF from an address arrives in steps:
 * OpenURL starts the download, OnDataInFile opens the buffer, and OnStatus ends the wait. Unload
 * returns to the state without a movie and cancels a running download, so whatever describes the
 * new movie must be set after it.
 */
#include "material/movie.h"

#include "core/paths.h"
#include "core/persist_context.h"
#include "core/status.h"
#include "entity/entity_addr.h"
#include "entity/media_url.h"
#include "entity/universe_mgr.h"
#include "image/image_buffer.h"
#include "platform/download.h"
#include "platform/files.h"
#include "render_gl/graph_port.h"

CZMovie::~CZMovie() {
    // Cancels a running download, which would otherwise keep a pointer to this object as its
    // requester.
    Unload();
}

void CZMovie::Reset() {
    Unload();
    m_url.Free();
    CZImageMap::Reset();
}

// A movie from an address is stored as the address alone, without the file.
bool CZMovie::SupportsStreamMode(int mode) const {
    return !(m_urlMode && mode == kZUpdateStreamMode) && CZImageMap::SupportsStreamMode(mode);
}

// ---- Properties of the picture

bool CZMovie::IsDownloadPending() const {
    return !m_buffer && m_downloadState == kZRequestStarted;
}

int CZMovie::GetLoadState() const {
    // Pending is tested first, so a movie still waiting for its update is not reported as having
    // no picture.
    if (m_needsUpdate || (m_urlMode && m_downloadState == kZRequestStarted)) return kZPicturePending;
    return m_buffer ? kZPictureLoaded : kZNoPicture;
}

bool CZMovie::HasPixels() const {
    return m_buffer && m_buffer->IsValid();
}

int CZMovie::GetWidth() const {
    return m_buffer ? m_buffer->GetWidth() : 0;
}

int CZMovie::GetHeight() const {
    return m_buffer ? m_buffer->GetHeight() : 0;
}

int CZMovie::GetPixelType() const {
    return kZPixelRGB;
}

void CZMovie::GetColor(bool loadFirst, CZColor* color) {
    *color = {1, 1, 1, 1};
}

// ---- Loading

void CZMovie::EnsureLoaded() {
    // A buffer that is already open is kept, even when the flag is set.
    if (!m_needsUpdate || m_buffer) return;
    const int status = m_urlMode ? OpenURL() : OpenLocal();
    // Only kZBusy keeps the flag for another try. A failed open clears it too, so a broken source
    // is not opened again on each update, but only after a setter sets the flag again.
    if (status != kZBusy) m_needsUpdate = false;
}

// The callback may run twice, each time on a fresh buffer. m_buffer is assigned only after a
// success, so a failure leaves it as it was; the status returned is that of the last attempt.
template <class Open>
int CZMovie::OpenBuffer(Open open) {
    if (m_kind == kZMovieGif) {
        auto gif = std::make_unique<CZMovieBuffer_GIF>();
        const int status = open(gif.get());
        if (!ZFailed(status)) {
            m_buffer = std::move(gif);
            return status;
        }
    }
    auto plain = std::make_unique<CZMovieBuffer>();
    const int status = open(plain.get());
    if (!ZFailed(status)) m_buffer = std::move(plain);
    return status;
}

int CZMovie::OpenLocal() {
    // Comes before the kind is set, since it resets m_kind.
    Unload();
    CZString path;
    GetFramework()->GetFolderPath(m_fileName.c_str(), &path);
    // A missing file is not an error: the movie just stays without a picture.
    if (!path.FileExists()) return kZDone;
    const int status = SetKindFromExtension(m_fileName.c_str());
    if (ZFailed(status)) return status;
    return OpenBuffer([&](IZMovieBuffer* buffer) { return buffer->Open(path.c_str()); });
}

int CZMovie::OpenURL() {
    // Must precede Unload, which would cancel the very download that is being waited for.
    if (m_downloadState == kZRequestStarted) return kZBusy;
    Unload();
    // The kind comes from the address as it was set, not from the resolved one. Without a known
    // extension nothing is requested.
    if (!m_url.HasText() || ZFailed(SetKindFromExtension(m_url.c_str()))) return kZFailed;
    CZString address;
    // An address that can't be resolved is tried as it stands.
    if (ZFailed(GetFramework()->ResolveURL(m_url.c_str(), &address))) address = m_url;

    constexpr char kFileScheme[] = "file://";
    // The size of the array includes the closing zero, so 8 - 1 = 7 characters are compared and
    // the rest of the address doesn't matter.
    if (ZStrNICmp(address.c_str(), kFileScheme, int(sizeof(kFileScheme) - 1)) == 0) {
        // The platform finds local files in the same way as downloads.
        char path[MAX_PATH];
        if (FAILED(URLDownloadToCacheFileA(address.c_str(), path, sizeof path))) return kZFailed;
        CZString file;  // empty on a page from the network
        GetFramework()->GetFolderPath(path, &file);
        return OpenBuffer([&](IZMovieBuffer* buffer) { return buffer->Open(file.c_str()); });
    }

    // Download only the format that can be shown.
    if (m_kind == kZMovieGif) {
        // Set before the request, because OnDataInFile drops data that arrives in any other state,
        // even during the call.
        m_downloadState = kZRequestStarted;
        const int status = GetFramework()->DownloadFile(address.c_str(), kZMediaMovie, false, this);
        if (!ZFailed(status)) return status;
        // The request did not start, so there is nothing to cancel later; the buffer gets the
        // address itself below.
        m_downloadState = kZRequestNew;
    }
    return OpenBuffer([&](IZMovieBuffer* buffer) { return buffer->OpenURL(address.c_str()); });
}

int CZMovie::OpenFromMemory(int size, const uint8_t* data, int kind) {
    Unload();
    // Unload has just reset m_kind. The parameter is a copy, so a caller can pass m_kind itself,
    // as ReadEmbeddedFile does in effect.
    m_kind = kind;
    return OpenBuffer([&](IZMovieBuffer* buffer) { return buffer->OpenMemory(size, data, kind); });
}

// Leaves m_kind unchanged when no format matches.
int CZMovie::SetKindFromExtension(const char* name) {
    struct Format {
        const char* extension;
        int kind;
    };
    constexpr Format kFormats[] = {{".mov", kZMovieMov},   {".avi", kZMovieAvi}, {".mpg", kZMovieMpeg},
                                   {".mpeg", kZMovieMpeg}, {".swf", kZMovieSwf}, {".gif", kZMovieGif}};
    const char* extension = name + ZExtensionOffset(name);
    for (const Format& format : kFormats) {
        // Only the length of the table entry is compared, so a longer extension such as ".gifv"
        // counts as ".gif". ".mpeg" does not match ".mpg", as they differ in the fourth character,
        // and needs its own entry.
        if (ZStrNICmp(extension, format.extension, ZStrLen(format.extension)) != 0) continue;
        m_kind = format.kind;
        return kZDone;
    }
    return kZFailed;
}

void CZMovie::OnDataInFile(const char* path) {
    // Data that comes after Unload belongs to an earlier source and is ignored.
    if (m_downloadState != kZRequestStarted || !path || !*path) return;
    m_buffer.reset();
    // The result is not kept. If the file can't be opened, m_buffer stays null and GetLoadState
    // reports no picture once OnStatus has ended the download.
    OpenBuffer([&](IZMovieBuffer* buffer) { return buffer->Open(path); });
}

void CZMovie::OnStatus(int status) {
    m_downloadState = status;
    // Cleared for a failed download as well, so EnsureLoaded does not start the same request
    // again.
    m_needsUpdate = false;
}

void CZMovie::GetAttachTarget(CZEntityAddr* target) {
    if (target) target->Detach();
}

void CZMovie::Unload() {
    // Has to come before the state is reset, since the state is what tells that a download is
    // running.
    if (m_downloadState == kZRequestStarted) GetFramework()->CancelDownloadsOf(this);
    m_downloadState = kZRequestNew;
    m_kind = kZMovieUnknown;
    m_buffer.reset();
    // No frame has a negative time in normal play, so the first frame of the next movie is
    // converted even if it has the same time as the last one shown.
    m_pixelsTime = -1;
    m_pixels.clear();
    CZImageMap::Unload();
}

// ---- The source of the movie

void CZMovie::SetURL(const char* address) {
    // An equal address must not reach Unload, which would drop a movie that is already open. Null
    // counts as the empty text.
    if (ZCompareStrings(address ? address : "", m_url.c_str()) == 0) return;
    SetURLText(address);
    Unload();
    m_needsUpdate = true;
}

void CZMovie::SetURLText(const char* address) {
    if (!address) address = "";
    if (ZCompareStrings(address, m_url.c_str()) == 0) return;
    m_url = address;
    ++m_changeCounter;
    // In URL mode the file name is the last part of the address, so it follows each change.
    if (m_urlMode) SetFileNameText(m_url.GetFileName());
}

// For changes while the scene runs. ReadData uses SetURLMode instead, which leaves the buffer
// alone.
void CZMovie::SetURLModeAndReload(bool on) {
    if (on == m_urlMode) return;
    SetURLMode(on);
    Unload();
    m_needsUpdate = true;
}

void CZMovie::SetURLMode(bool on) {
    if (on == m_urlMode) return;
    ++m_changeCounter;
    m_urlMode = on;
    // Turning the mode off keeps the name that was taken from the address.
    if (on) SetFileNameText(m_url.GetFileName());
}

// ---- Playing

void CZMovie::PlayBuffer() {
    if (m_buffer) m_buffer->Play();
}

void CZMovie::StopBuffer() {
    if (m_buffer) m_buffer->Stop();
}

void CZMovie::PauseBuffer() {
    if (m_buffer) m_buffer->Pause();
}

void CZMovie::ResumeBuffer() {
    if (m_buffer) m_buffer->Resume();
}

// ---- Drawing

bool CZMovie::BindTexture(int key, IZGraphPort3D* port, bool mipMapped) {
    const uint8_t* bits = m_buffer ? m_buffer->GetFrameBits() : nullptr;
    if (!bits) return false;
    const int width = m_buffer->GetFrameWidth(), height = m_buffer->GetFrameHeight();
    if (width <= 0 || height <= 0) return false;

    // A single texture shows all frames; it is only updated when the frame changes.
    const bool hardware = port->IsHardwareAccelerated();
    int id = GetTextureId(hardware, false);
    // Software and hardware ports have separate textures, so each remembers its own time: false is
    // index 0, true is index 1.
    float& shownTime = m_textureTimes[hardware];
    if (id == -1) {
        // A new texture already holds the current frame and needs no update. Later, a frame at 0.5
        // s is uploaded on its first drawing; a second drawing at 0.5 s finds the same time and
        // only binds.
        id = SetTextureId(hardware, false, port->CreateTextureBGR(width, height, bits));
        if (id == -1) return false;
    } else if (shownTime != m_buffer->GetTime()) {
        port->UpdateTextureBGR(id, width, height, bits);
    }
    shownTime = m_buffer->GetTime();
    return port->BindTexture(key, id) >= 0;
}

void CZMovie::DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) {
    const uint8_t* bits = m_buffer ? m_buffer->GetFrameBits() : nullptr;
    if (!bits) return;
    const int width = m_buffer->GetFrameWidth(), height = m_buffer->GetFrameHeight();

    // Pixels are drawn red first, frames have blue first.
    if (m_pixelsTime != m_buffer->GetTime()) {
        // Three bytes for each pixel without padding between rows: 320 x 240 gives 230400 bytes.
        m_pixels.resize(size_t(width) * size_t(height) * 3);
        for (size_t i = 0; i < m_pixels.size(); i += 3) {
            // The first and third byte change places: 10, 20, 30 in the frame becomes 30, 20, 10.
            m_pixels[i] = bits[i + 2];
            m_pixels[i + 1] = bits[i + 1];
            m_pixels[i + 2] = bits[i];
        }
        m_pixelsTime = m_buffer->GetTime();
    }
    port->DrawPixels(width, height, m_pixels.data(), kZPixelRGB, position);
}

// ---- The stream

constexpr unsigned kKindRange = 10;

// The order is base data, kind, URL mode, then either the address or the file. ReadData depends on
// exactly this order.
int CZMovie::WriteData(CZOStream& stream) {
    int status = CZImageMap::WriteData(stream);
    if (!ZFailed(status)) status = stream.WriteBoundedValue(kKindRange, unsigned(m_kind));
    if (!ZFailed(status)) status = stream.WriteBool(m_urlMode);
    if (ZFailed(status)) return status;
    if (m_urlMode || stream.GetMode() == kZStreamOfNames) return stream.WriteString(m_url.c_str());
    // When the movie supports the update mode, its file is left to WriteModeData and must not be
    // written here as well.
    if (stream.GetMode() != kZStreamFile || SupportsStreamMode(kZUpdateStreamMode)) return status;
    return WriteEmbeddedFile(stream);
}

int CZMovie::ReadData(CZIStream& stream) {
    int status = CZImageMap::ReadData(stream);
    if (ZFailed(status)) return status;
    const char* address = nullptr;

    // The first stream files have an address only.
    if (stream.IsVersionAtMost(1, 0, 819)) {
        if (stream.GetMode() != kZStreamFile) return status;
        status = stream.ReadString(&address);
        if (ZFailed(status)) return status;
        SetURLText(address);
        SetURLMode(true);
        return status;
    }

    const bool hasKind = stream.IsVersionAfter(1, 0, 831);
    int kind = kZMovieUnknown;
    bool urlMode = false;
    if (hasKind) status = stream.ReadBoundedValue(kKindRange, &kind);
    if (!ZFailed(status)) status = stream.ReadBool(&urlMode);
    if (ZFailed(status)) return status;
    // The mode is set before the address, so SetURLText also derives the file name.
    SetURLMode(urlMode);
    if (urlMode || stream.GetMode() == kZStreamOfNames) {
        status = stream.ReadString(&address);
        if (!ZFailed(status)) SetURLText(address);
        return status;
    }
    // Kept even if no file follows here, because ReadModeData needs it later and its data doesn't
    // repeat it.
    m_kind = kind;
    if (stream.GetMode() != kZStreamFile || SupportsStreamMode(kZUpdateStreamMode)) return status;

    // Old streams store the kind before the file, as its extension.
    if (!hasKind) {
        const char* extension = nullptr;
        status = stream.ReadString(&extension);
        if (ZFailed(status)) return status;
        if (extension) SetKindFromExtension(extension);
    }
    return ReadEmbeddedFile(stream, m_kind);
}

int CZMovie::WriteEmbeddedFile(CZOStream& stream) {
    // Without a file, the size is 0.
    CZString path;
    GetFramework()->GetFolderPath(m_fileName.c_str(), &path);
    int size = 0;
    CZBufferPtr file;
    if (path.HasText()) ZReadWholeFile(path.c_str(), &size, &file);
    // The size is written even when it is 0, since ReadEmbeddedFile always expects it; the bytes
    // follow only when there are some.
    const int status = stream.WriteLong(size);
    return ZFailed(status) || size == 0 ? status : stream.WriteBytes(file.get(), size);
}

// Reads a size and that many bytes, then opens them as the given kind. A successful open clears
// m_needsUpdate, as GetLoadState would otherwise go on reporting a pending picture.
int CZMovie::ReadEmbeddedFile(CZIStream& stream, int kind) {
    int size = 0;
    int status = stream.ReadCount(1, &size);
    if (ZFailed(status) || size == 0) return status;
    // The page may already show another movie in its place.
    if (m_urlMode || m_buffer) return stream.Seek(stream.Tell() + size);
    const CZBufferPtr data = ZAllocBuffer(size_t(size));
    status = stream.ReadBytes(data.get(), size);
    if (ZFailed(status)) return status;
    // If a movie can't be played, the scene is still loaded.
    if (ZFailed(OpenFromMemory(size, data.get(), kind)))
        Unload();
    else
        m_needsUpdate = false;
    return kZDone;
}

int CZMovie::WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) {
    // For other modes keepUncompressed is left untouched.
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    *keepUncompressed = m_kind == kZMovieAvi || m_kind == kZMovieSwf;  // packed already
    return WriteEmbeddedFile(stream);
}

int CZMovie::ReadModeData(CZIStream& stream, int mode) {
    if (mode != kZUpdateStreamMode) return kZNothingToDo;
    // The kind was set by ReadData, which must have run before. An empty or unplayable file still
    // counts as success and marks the movie as loaded.
    const int status = ReadEmbeddedFile(stream, m_kind);
    if (!ZFailed(status)) MarkLoaded();
    return status;
}
