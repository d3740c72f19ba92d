// The movies and sounds of a framework, oldest first. Merged streams use it to find media that the scene
// already has; the frame loop uses it to update those that are playing.
#pragma once

#include <vector>

class CZMovie;
class CZSound;

class CZMediaRegistry {
public:
    void Init() {}
    void Shutdown() {}

    void AddMovie(CZMovie* movie) { m_movies.push_back(movie); }
    void RemoveMovie(CZMovie* movie);
    void AddSound(CZSound* sound) { m_sounds.push_back(sound); }
    void RemoveSound(CZSound* sound);

    // Null for an empty text.
    CZMovie* FindMovieByFileName(const char* name) const;
    CZMovie* FindMovieByURL(const char* address) const;
    CZSound* FindSound(const char* sourceName) const;

    const std::vector<CZMovie*>& GetMovies() const { return m_movies; }
    const std::vector<CZSound*>& GetSounds() const { return m_sounds; }

private:
    std::vector<CZMovie*> m_movies;
    std::vector<CZSound*> m_sounds;
};
