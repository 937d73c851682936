#pragma once

// Marks what the shared library shows to applications; everything else stays hidden in it.
#define VELMAR_EXPORT [[gnu::visibility("default")]]
