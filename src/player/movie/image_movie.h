#pragma once

#include <cstdint>
#include <vector>

class Movie;

// Feeds `movie` with a movie of one frame that shows a JPEG, PNG or GIF file.
void feedImageMovie(Movie& movie, const std::vector<uint8_t>& file);

// Decodes the picture, and keeps it for who shows it. False: that cannot be done, which has been reported.
bool canShowPicture(Movie& movie);
