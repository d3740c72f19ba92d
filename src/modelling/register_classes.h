// Makes this room's entity classes known to the factory that creates the entities of streams.
#pragma once

class CZEntityFactory;

void RegisterModellingClasses(CZEntityFactory& factory);
