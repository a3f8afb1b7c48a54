#pragma once

#include <array>

#include "odc/drawing.h"

namespace odc {

// What a placed object can change while it moves.
struct Look {
    double x = 0, y = 0;  // pixels
    double scaleX = 1, scaleY = 1, rotation = 0;
    std::array<double, 8> color = {1, 1, 1, 1,
                                   0, 0, 0, 0};  // multipliers, then offsets: red, green, blue, alpha
    double ratio = 0;                            // as stored: 0 to 65535

    // Takes x= y= scale=X[,Y] rotate=DEGREES color=R,G,B,A[,r,g,b,a] alpha= ratio=
    void read(Words* line);
};

Look blend(const Look& from, const Look& to, double t);

enum PlaceFlag {
    kMove = 0x1,
    kCharacter = 0x2,
    kMatrix = 0x4,
    kColor = 0x8,
    kRatio = 0x10,
    kName = 0x20,
    kClipDepth = 0x40,
    kActions = 0x80,
    kFilters = 0x100,
    kBlend = 0x200,
    kCache = 0x400,
    kImage = 0x1000,
};

// The flags of the fields in which two looks differ.
int changes(const Look& a, const Look& b);

struct PlaceRecord {
    int flags = 0;
    int depth = 0, character = 0;
    Look look;
    std::string name;
    int clipDepth = 0;
    Writer filters = {};
    int blendMode = 0, cache = 0;
    Bytes actions = {};

    // Takes clip=DEPTH blend=MODE cache=0/1 and any number of filter=KIND:VALUES
    void readOptions(Words* line);
    void write(Writer* out) const;  // a whole tag: the shorter form when it will do
};

// Names of an easing: how far a motion has come at the time t, both from 0 to 1.
double ease(const std::string& name, double t, const Words& line);

}  // namespace odc
