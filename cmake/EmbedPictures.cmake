# Writes the pictures of FROM/dark and FROM/light as one C++ source TO.
set (arrays "")
set (table "")
set (skin 0)
foreach (folder dark light)
    file (GLOB pictures ${FROM}/${folder}/*.png)
    list (SORT pictures COMPARE NATURAL)
    foreach (picture ${pictures})
        get_filename_component (number ${picture} NAME_WE)
        file (READ ${picture} bytes HEX)
        string (REGEX REPLACE "([0-9a-f][0-9a-f])" "0x\\1," bytes "${bytes}")
        string (APPEND arrays "const unsigned char ${folder}_${number}[] = { ${bytes} };\n")
        string (APPEND table "    { ${skin}, ${number}, ${folder}_${number}, sizeof (${folder}_${number}) },\n")
    endforeach()
    math (EXPR skin "${skin} + 1")
endforeach()
file (WRITE ${TO} "#include \"widgets/EmbeddedPictures.h\"

namespace
{
${arrays}}

const EmbeddedPicture embeddedPictures[]
{
${table}};
const size_t embeddedPictureCount = sizeof (embeddedPictures) / sizeof (EmbeddedPicture);
")
