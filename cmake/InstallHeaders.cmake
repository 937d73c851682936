# Installs the exported headers of the engine, those of the support library that applications use, and whatever other
# headers these include.
cmake_policy(VERSION 3.24)
set(source ${CMAKE_CURRENT_LIST_DIR}/../source/velmar)
file(GLOB pending RELATIVE ${source} ${source}/include/*.h)
foreach(name Export ApplicationInfo RefCounted Error Unistring Unicode QuadChar FixPt DateTime Locale Text Path)
  list(APPEND pending support/${name}.h)
endforeach()
# Who holds a lock, who wants it, what happens in the engine, and what its cache takes.
list(APPEND pending vaultine/locks/DBLockError.h vaultine/locks/DBLockMgr.h vaultine/locks/DBLockSessions.h
  vaultine/storage/EngineEvents.h vaultine/files/DBEventSender.h vaultine/storage/HBEngine.h vaultine/storage/HCacheMgr.h)

while(pending)
  list(POP_FRONT pending header)
  if(header IN_LIST installed)
    continue()
  endif()
  list(APPEND installed ${header})
  file(STRINGS ${source}/${header} includes REGEX "^#include \"(support|vaultine)/")
  list(TRANSFORM includes REPLACE "^#include \"(.+)\".*" "\\1")
  list(APPEND pending ${includes})
  cmake_path(GET header PARENT_PATH folder)
  string(REGEX REPLACE "^include" "" folder "${folder}")
  file(INSTALL ${source}/${header} DESTINATION ${CMAKE_INSTALL_PREFIX}/${headers}/${folder})
endwhile()
