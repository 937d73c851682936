# The headers that applications see, into `headers_of_applications`: the exported ones of the engine, those of the support library that
# they use, and whatever others these include.
set(source ${CMAKE_CURRENT_LIST_DIR}/../source/velmar)
file(GLOB pending RELATIVE ${source} ${source}/include/*.h)
foreach(name Export ApplicationInfo RefCounted Error Unistring Unicode QuadChar FixPt DateTime Locale Text Path)
  list(APPEND pending support/${name}.h)
endforeach()
# Who holds a lock, who wants it, what happens in the engine, and what its cache takes.
list(APPEND pending vaultine/locks/DBLockError.h vaultine/locks/DBLockMgr.h vaultine/locks/DBLockSessions.h
  vaultine/storage/EngineEvents.h vaultine/files/DBEventSender.h vaultine/storage/HBEngine.h vaultine/storage/HCacheMgr.h)

set(headers_of_applications)
while(pending)
  list(POP_FRONT pending header)
  if(header IN_LIST headers_of_applications)
    continue()
  endif()
  list(APPEND headers_of_applications ${header})
  file(STRINGS ${source}/${header} includes REGEX "^#include \"(support|vaultine)/")
  list(TRANSFORM includes REPLACE "^#include \"(.+)\".*" "\\1")
  list(APPEND pending ${includes})
endwhile()
