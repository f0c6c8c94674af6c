# The messages of the virtual-volume daemon. The generator runs beside the schema, so that no path
# gets into its names.
find_program(PROTOC_C protoc-c REQUIRED)
set(ploxMessages ${generatedFolder}/plox/ploxd.pb-c)
file(MAKE_DIRECTORY ${generatedFolder}/plox)
add_custom_command(OUTPUT ${ploxMessages}.c ${ploxMessages}.h
  COMMAND ${PROTOC_C} --c_out=${generatedFolder}/plox ploxd.proto
  WORKING_DIRECTORY ${PROJECT_SOURCE_DIR}/lib/plox
  DEPENDS lib/plox/ploxd.proto)
target_sources(quellixer PRIVATE ${ploxMessages}.c)
