// A moving picture: the current frame of a movie buffer. The movie comes from a local file, from an address,
// or from the stream.
#pragma once

#include <memory>
#include <vector>

#include "entity/download_request.h"
#include "entity/param_table.h"
#include "image/movie_buffer.h"
#include "material/image_map.h"

// The numbers by which FindParam finds its rows. The file name can be set only outside URL mode
// and the address only in it.
constexpr int kZParamMovieFileName = 10210000;
constexpr int kZParamMovieWidth = 10210002;
constexpr int kZParamMovieHeight = 10210003;
constexpr int kZParamMovieDuration = 10210004;
// Whether the file travels in the data of the update mode instead of in the movie's own data.
constexpr int kZParamMovieSeparate = 10210005;
constexpr int kZParamMovieStreamGroup = 10210006;
constexpr int kZParamMovieURLMode = 10210007;
constexpr int kZParamMovieURL = 10210008;

// Owns its buffer and is the requester of its own downloads. It needs a framework to open files
// and addresses.
class CZMovie : public CZTabledClass<CZMovie, CZImageMap, kZClassMovie, kZTagMovie>,
                public IZDownloadRequester {
public:
    CZMovie() = default;
    ~CZMovie() override;

    void Reset() override;
    bool SupportsStreamMode(int mode) const override;

    static const CZParamRow* FindParam(int id);

    bool IsLoaded() const override { return m_buffer != nullptr; }
    bool IsDownloadPending() const override;
    int GetLoadState() const override;
    void EnsureLoaded() override;
    bool HasPixels() const override;
    int GetWidth() const override;
    int GetHeight() const override;
    int GetPixelType() const override;
    // Frames have no alpha, so both limits are fully opaque, in line with the RGB pixel type.
    float GetMinAlpha() const override { return 1.0f; }
    float GetMaxAlpha() const override { return 1.0f; }
    void GetColor(bool loadFirst, CZColor* color) override;
    bool BindTexture(int key, IZGraphPort3D* port, bool mipMapped) override;
    void DrawPixels(const CZCameraOptions& options, IZGraphPort3D* port, const CZVector3& position) override;
    void Unload() override;

    // The movie keeps ownership. The pointer is null until a source has been opened, and ends with
    // the next Unload or newly opened buffer, so fetch it again after EnsureLoaded.
    IZMovieBuffer* GetBuffer() const { return m_buffer.get(); }
    void PlayBuffer();
    void StopBuffer();
    void PauseBuffer();
    void ResumeBuffer();

    // Returns kZDone for a missing file too; IsLoaded tells whether there is a movie.
    int OpenLocal();
    // Returns kZBusy while an earlier download is still running.
    int OpenURL();
    int OpenFromMemory(int size, const uint8_t* data, int kind);
    int SetKindFromExtension(const char* name);
    bool IsURLMode() const { return m_urlMode; }
    void SetURLModeAndReload(bool on);
    // Changes the flag and the file name but opens and closes nothing; SetURLText does the same
    // for the address.
    void SetURLMode(bool on);
    const char* GetURL() const { return m_url.c_str(); }
    void SetURL(const char* address);
    void SetURLText(const char* address);

    int WriteData(CZOStream& stream) override;
    int ReadData(CZIStream& stream) override;
    int WriteModeData(CZOStream& stream, int mode, bool* keepUncompressed) override;
    int ReadModeData(CZIStream& stream, int mode) override;

    // IZDownloadRequester
    void OnStart(float value) override {}
    // Ignored, because a downloaded movie is opened by the path given to OnDataInFile.
    void OnDataInMemory(const uint8_t* data, size_t size) override {}
    void OnDataInFile(const char* path) override;
    void OnStatus(int status) override;
    void GetAttachTarget(CZEntityAddr* target) override;
    void OnAttached(CZObject* root) override {}

private:
    // Opens a buffer for the kind of movie; if that fails, tries the plain one.
    template <class Open>
    int OpenBuffer(Open open);
    int WriteEmbeddedFile(CZOStream& stream);
    int ReadEmbeddedFile(CZIStream& stream, int kind);

    // Null while nothing is open, during a download, and after a failed open.
    std::unique_ptr<IZMovieBuffer> m_buffer;
    CZString m_url;
    int m_kind = kZMovieUnknown;  // an EZMovieKind
    bool m_urlMode = false;
    // kZRequestStarted during a download, kZRequestNew after Unload, otherwise the last value
    // given to OnStatus.
    int m_downloadState = 0;

    // The times of the frames in the textures for software and hardware ports, and in the pixels for drawing.
    float m_textureTimes[2] = {-1, -1};
    // Negative while m_pixels holds no converted frame.
    float m_pixelsTime = -1;
    std::vector<uint8_t> m_pixels;
};
