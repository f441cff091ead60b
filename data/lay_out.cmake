# Copies the shipped folders into the run folder; only files that differ are written.
foreach (folder Page res system CommodityProperty)
    file (GLOB_RECURSE files RELATIVE ${FROM} ${FROM}/${folder}/*)
    foreach (file ${files})
        get_filename_component (target ${TO}/${file} DIRECTORY)
        file (COPY ${FROM}/${file} DESTINATION ${target})
    endforeach()
endforeach()

# Shipped once; afterwards it is the user's.
if (EXISTS ${FROM}/channel.ini AND NOT EXISTS ${TO}/channel.ini)
    file (COPY ${FROM}/channel.ini DESTINATION ${TO})
endif()
