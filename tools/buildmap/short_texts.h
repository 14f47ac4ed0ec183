// Texts of map sources and type trees as people write them, without what has its default anyway.
//
// Nobody lists the defaults: what is left out of a text is right when the file that is made of it stays the same.

#pragma once

#include <string>

/// Both take what TextOf gives, and give it back as it is where something would be lost.
std::string ShortMaps(const std::string& whole);
std::string ShortTypes(const std::string& whole);
