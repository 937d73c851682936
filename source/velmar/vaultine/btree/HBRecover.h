#pragma once

#include "HBFile.h"

namespace Velmar {

// See HBFile::RecoverFile.
Error RecoverFilePages(HBFile& source, HBFile& destination, HBFile& temporary, HRecoverStats& stats);

}  // namespace Velmar
