/*
 * Makes and destroys the gradient cache where its type is complete.
 */
#include "raster/raster_client.h"

#include "raster/fills/gradient.h"

RasterClient::RasterClient() : gradientColors_(std::make_unique<GradientColorCache>()) {}

RasterClient::~RasterClient() = default;
