# The types of the guest's messages and the routines that encode them: rpcgen makes both.
find_program(RPCGEN rpcgen REQUIRED)
set(guestRpc ${generatedFolder}/net/guestRpc)
file(MAKE_DIRECTORY ${generatedFolder}/net)
add_custom_command(
  OUTPUT ${guestRpc}.h ${guestRpc}Xdr.cpp
  COMMAND ${CMAKE_COMMAND} -E rm -f ${guestRpc}.h ${guestRpc}Xdr.cpp  # rpcgen replaces nothing
  COMMAND ${RPCGEN} -h -o ${guestRpc}.h guestRpc.x
  COMMAND ${RPCGEN} -c -o ${guestRpc}Xdr.cpp guestRpc.x
  DEPENDS lib/net/guestRpc.x
  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/lib/net
  VERBATIM)
set_source_files_properties(${guestRpc}Xdr.cpp PROPERTIES COMPILE_OPTIONS -w)
target_sources(quellixer PRIVATE ${guestRpc}.h ${guestRpc}Xdr.cpp)
