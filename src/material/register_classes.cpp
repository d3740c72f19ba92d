/*
 * Ties the class ids of materials, images, movies, texts, sounds and the movie renderer to their
 * C++ types, so that the factory can create each of them from its id.
 */
#include "material/register_classes.h"

#include "entity/entity_factory.h"
#include "material/image.h"
#include "material/material.h"
#include "material/movie.h"
#include "material/movie_renderer.h"
#include "material/sound.h"
#include "material/text_map.h"

void RegisterMaterialClasses(CZEntityFactory& factory) {
    factory.Register<CZMaterial>(kZClassMaterial);
    factory.Register<CZImage>(kZClassImage);
    factory.Register<CZMovie>(kZClassMovie);
    factory.Register<CZ2DText>(kZClass2DText);
    factory.Register<CZSound>(kZClassSound);
    factory.Register<CZMovieRenderer>(kZClassMovieRenderer);
}
