# Installs the built library below FOLDER, then builds and runs the program in cmake/consumer against it.
# Run by ctest: cmake -D BUILD=... -D FOLDER=... -D GENERATOR=... -D COMPILER=... -D FLAGS=... -P (this file)
file(REMOVE_RECURSE ${FOLDER})

function(run)
  execute_process(COMMAND ${ARGN} COMMAND_ERROR_IS_FATAL ANY)
endfunction()

run(${CMAKE_COMMAND} --install ${BUILD} --prefix ${FOLDER}/installed)
run(${CMAKE_COMMAND} -G ${GENERATOR} -S ${CMAKE_CURRENT_LIST_DIR}/consumer -B ${FOLDER}/build
  -D CMAKE_PREFIX_PATH=${FOLDER}/installed -D CMAKE_CXX_COMPILER=${COMPILER} -D CMAKE_CXX_FLAGS=${FLAGS})
run(${CMAKE_COMMAND} --build ${FOLDER}/build)
run(${FOLDER}/build/consumer)
