# Generates the classes of the catalog's records. The compiler runs in the folder of the schemas: the
# runtime keeps their file names as they are given here.
set(schemaFolder ${PROJECT_SOURCE_DIR}/lib/catalog/schemas)
set(recordFolder ${generatedFolder}/catalog)
file(MAKE_DIRECTORY ${recordFolder})
file(GLOB schemas CONFIGURE_DEPENDS ${schemaFolder}/*.proto)
foreach(schema ${schemas})
  get_filename_component(name ${schema} NAME_WE)
  set(outputs ${recordFolder}/${name}.pb.cc ${recordFolder}/${name}.pb.h)
  add_custom_command(OUTPUT ${outputs}
    COMMAND protobuf::protoc --cpp_out=${recordFolder} ${name}.proto
    WORKING_DIRECTORY ${schemaFolder} DEPENDS ${schema})
  set_source_files_properties(${recordFolder}/${name}.pb.cc PROPERTIES COMPILE_OPTIONS -w)
  target_sources(quellixer PRIVATE ${outputs})
endforeach()
if(QUELLIXER_TESTS OR QUELLIXER_BENCHMARKS)  # they look into records
  target_link_libraries(quellixer INTERFACE $<BUILD_INTERFACE:protobuf::libprotobuf>)
endif()
