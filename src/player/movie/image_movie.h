#pragma once

#include <cstdint>
#include <vector>

class MovieThread;

// Feeds `movie` with a movie of one frame that shows a JPEG, PNG or GIF file.
void feedImageMovie(MovieThread& movie, const std::vector<uint8_t>& file);

// Whether there is anything to show of it. Decodes the picture, which is kept for that.
bool hasPicture(const MovieThread& movie);
