#pragma once

// What the ORB tells of its lines only here. Each needs those before it.
// clang-format off
#include <omniORB4/CORBA.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/omniAsyncInvoker.h>
#include <omniORB4/omniInterceptors.h>
#include <omniORB4/internal/giopRope.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/giopStreamImpl.h>
#include <omniORB4/internal/GIOP_C.h>
#include <omniORB4/internal/GIOP_S.h>
#include <omniORB4/internal/objectAdapter.h>
#include <omniORB4/internal/orbParameters.h>
// clang-format on
