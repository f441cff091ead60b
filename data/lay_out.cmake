# Copies the shipped folders into the run folder; only files that differ are written.
foreach (folder Page res system CommodityProperty)
    file (GLOB_RECURSE files RELATIVE ${FROM} ${FROM}/${folder}/*)
    list (FILTER files EXCLUDE REGEX "\\.tsv$")
    foreach (file ${files})
        get_filename_component (target ${TO}/${file} DIRECTORY)
        file (MAKE_DIRECTORY ${target})
        file (COPY_FILE ${FROM}/${file} ${TO}/${file} ONLY_IF_DIFFERENT)         # COPY sets rights, which only the owner may
    endforeach()
endforeach()

file (COPY_FILE ${FROM}/../LICENSE ${TO}/LICENSE ONLY_IF_DIFFERENT)             # whoever passes the folder on has to add it

# Pages that are one web page each differ in their address only, and in what the panel does with them.
file (STRINGS ${FROM}/Page/web_pages.tsv pages ENCODING UTF-8)
foreach (page ${pages})
    string (REPLACE "\t" ";" page "${page}")
    list (POP_FRONT page name)
    list (JOIN page "" address)
    set (layout "{\"CONTENTNAME\":\"WebBrowser\",\"FOCUSKEYBOARD\":true,\n \"Archive\":{\"mainModule\":true,\"url\":\"${address}&style=#style#\"}}\n")
    set (written "")
    if (EXISTS ${TO}/Page/${name}.json)
        file (READ ${TO}/Page/${name}.json written)
    endif()
    if (NOT written STREQUAL layout)
        file (WRITE ${TO}/Page/${name}.json "${layout}")
    endif()
endforeach()

# The language data of the text recognition comes with its package.
file (GLOB language /usr/share/tesseract-ocr/*/tessdata/chi_sim.traineddata)
if (language AND NOT EXISTS ${TO}/system/parsePic/chi_sim.traineddata)
    file (MAKE_DIRECTORY ${TO}/system/parsePic)
    file (CREATE_LINK ${language} ${TO}/system/parsePic/chi_sim.traineddata COPY_ON_ERROR SYMBOLIC)
endif()

# Shipped once; afterwards they are the user's.
foreach (file channel.ini dvex.ini)
    if (NOT EXISTS ${TO}/${file})
        file (COPY ${FROM}/${file} DESTINATION ${TO})
    endif()
endforeach()
