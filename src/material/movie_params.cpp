// A movie as a set of numbered parameters.
#include "core/param_value.h"
#include "material/movie.h"

int CZMovie::GetParamType(int id) const {
    switch (id) {
        case kZParamMovieFileName:
        case kZParamMovieURL:
            return kZParamTypeString;
        case kZParamMovieWidth:
        case kZParamMovieHeight:
        case kZParamMovieStreamGroup:
            return kZParamTypeLong;
        case kZParamMovieDuration:
            return kZParamTypeFloat;
        case kZParamMovieSeparate:
        case kZParamMovieURLMode:
            return kZParamTypeBool;
    }
    return CZImageMap::GetParamType(id);
}

bool CZMovie::IsParamSettable(int id) const {
    switch (id) {
        case kZParamMovieFileName:
            return !m_urlMode;
        case kZParamMovieURL:
            return m_urlMode;
        case kZParamMovieWidth:
        case kZParamMovieHeight:
        case kZParamMovieDuration:
            return false;
    }
    return CZImageMap::IsParamSettable(id);
}

bool CZMovie::IsParamAnimatable(int id) const {
    return (id < kZParamMovieWidth || id > kZParamMovieStreamGroup) && CZImageMap::IsParamAnimatable(id);
}

bool CZMovie::GetParamBool(int id) {
    if (id == kZParamMovieSeparate) return SupportsStreamMode(kZUpdateStreamMode);
    return id == kZParamMovieURLMode ? m_urlMode : CZImageMap::GetParamBool(id);
}

void CZMovie::SetParamBool(int id, bool value) {
    if (id == kZParamMovieSeparate)
        SetStreamMode(kZUpdateStreamMode, value);
    else if (id == kZParamMovieURLMode)
        SetURLModeAndReload(value);
    else
        CZImageMap::SetParamBool(id, value);
}

int CZMovie::GetParamLong(int id, int qualifier) {
    switch (id) {
        case kZParamMovieWidth:
            return GetWidth();
        case kZParamMovieHeight:
            return GetHeight();
        case kZParamMovieStreamGroup:
            return GetStreamGroup();
    }
    return CZImageMap::GetParamLong(id, qualifier);
}

void CZMovie::SetParamLong(int id, int qualifier, int value) {
    if (id == kZParamMovieStreamGroup)
        SetOwnStreamGroup(value);
    else if (id != kZParamMovieWidth && id != kZParamMovieHeight)
        CZImageMap::SetParamLong(id, qualifier, value);
}

float CZMovie::GetParamFloat(int id, int qualifier) {
    if (id == kZParamMovieDuration) return m_buffer ? m_buffer->GetDuration() : 0;
    return CZImageMap::GetParamFloat(id, qualifier);
}

void CZMovie::SetParamFloat(int id, int qualifier, float value) {
    if (id != kZParamMovieDuration) CZImageMap::SetParamFloat(id, qualifier, value);
}

const char* CZMovie::GetParamString(int id, int qualifier) {
    if (id == kZParamMovieFileName) return GetFileName();
    return id == kZParamMovieURL ? GetURL() : CZImageMap::GetParamString(id, qualifier);
}

void CZMovie::SetParamString(int id, int qualifier, const char* value) {
    if (id == kZParamMovieFileName) {
        if (!m_urlMode) SetImageFile(value);
    } else if (id == kZParamMovieURL) {
        if (m_urlMode) SetURL(value);
    } else {
        CZImageMap::SetParamString(id, qualifier, value);
    }
}
