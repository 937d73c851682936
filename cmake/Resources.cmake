# The database of the engine's texts. It lies in a folder beside the library, where the engine looks for it.
add_executable(MakeResources ${PROJECT_SOURCE_DIR}/tools/MakeResources.cpp)
target_link_libraries(MakeResources PRIVATE btree)
set(texts ${PROJECT_SOURCE_DIR}/resources/English.txt)
set(database ${PROJECT_BINARY_DIR}/vaultine/QNStrs.dls)
file(MAKE_DIRECTORY ${PROJECT_BINARY_DIR}/vaultine)
add_custom_command(OUTPUT ${database} COMMAND MakeResources ${texts} ${database} DEPENDS MakeResources ${texts}
  COMMENT "Making the database of texts" VERBATIM)
add_custom_target(resources ALL DEPENDS ${database})
# Whoever links the engine's frame has them.
set_property(TARGET frame APPEND PROPERTY INTERFACE_LINK_DEPENDS ${database})

include(GNUInstallDirs)
install(FILES ${database} DESTINATION ${CMAKE_INSTALL_LIBDIR}/vaultine)
