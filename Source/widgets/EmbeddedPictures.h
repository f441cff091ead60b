// The PNG files of data/embedded as bytes. The build writes the table.
#pragma once

#include <cstddef>

struct EmbeddedPicture
{
    int skin;                                            // 0 dark, 1 light
    int number;
    const unsigned char* bytes;
    size_t size;
};

extern const EmbeddedPicture embeddedPictures[];
extern const size_t embeddedPictureCount;
