/*
 * Keeps movies and sounds as plain pointers in the order they were added and looks them up by
 * text. The finders share one linear search and differ only in the text they take from an element,
 * so among equal names the oldest element wins. Nothing here deletes an element, so a pointer has
 * to be removed before its object goes away.
 */
#include "material/media_registry.h"

#include <algorithm>

#include "core/engine_string.h"
#include "material/movie.h"
#include "material/sound.h"

namespace {

template <class T>
void RemoveFirst(std::vector<T*>* list, const T* element) {
    // An element that was added twice stays once; an unknown one changes nothing.
    const auto found = std::find(list->begin(), list->end(), element);
    if (found != list->end()) list->erase(found);
}

// Finds the first element with the given text; getText may return null.
template <class T, class GetText>
T* FindByText(const std::vector<T*>& list, const char* text, GetText getText) {
    if (!text || !*text) return nullptr;
    for (T* element : list) {
        const char* own = getText(element);
        if (own && ZCompareStrings(own, text) == 0) return element;
    }
    return nullptr;
}

}  // namespace

void CZMediaRegistry::RemoveMovie(CZMovie* movie) {
    RemoveFirst(&m_movies, movie);
}

void CZMediaRegistry::RemoveSound(CZSound* sound) {
    RemoveFirst(&m_sounds, sound);
}

CZMovie* CZMediaRegistry::FindMovieByFileName(const char* name) const {
    // Movies in URL mode are passed over, because their file name is only derived from the
    // address.
    return FindByText(m_movies, name, [](const CZMovie* movie) {
        return movie->IsURLMode() ? nullptr : movie->GetFileName();
    });
}

CZMovie* CZMediaRegistry::FindMovieByURL(const char* address) const {
    return FindByText(m_movies, address,
                      [](const CZMovie* movie) { return movie->IsURLMode() ? movie->GetURL() : nullptr; });
}

CZSound* CZMediaRegistry::FindSound(const char* sourceName) const {
    return FindByText(m_sounds, sourceName, [](const CZSound* sound) { return sound->GetSourceName(); });
}
