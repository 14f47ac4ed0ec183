# Prints each include that crosses a border between modules: of a module that may not be known yet, or of a header that
# its module keeps to itself. Input are lines FILE:LINE:#include "HEADER", `modules` are all in their order.

BEGIN {
    count = split(modules, module, " ")
    # Modules that are open to all, and headers beside the one that is named after its folder.
    public = "^(host|formats|engine/values|design/compiler/model|java/calls)/|^platform/[a-z_]+[.]h$"
    public = public "|^(textcodec/bundle|resources/resourcehub|resources/trace/trace_log)[.]h$"
    public = public "|^cmdserver/(arguments|status_line)[.]h$"
    public = public "|^(design/treestore/text_buffers|maprun/convert_file|xml/parse/xml_file)[.]h$"
    # The platform API calls runs of maps by name, when it needs them.
    upwards["platform maprun/maprun.h"] = 1
}

function moduleOf(path,    i, best) {
    for (i = 1; i <= count; ++i)
        if (index(path, module[i] "/") == 1 && (!best || length(module[i]) > length(module[best]))) best = i
    return best
}

{
    split($0, part, "\"")
    header = part[2]
    from = moduleOf($0)
    to = moduleOf(header)
    if (!from || !to || from == to || module[from] ~ /^(tests|bench)$/) next
    depth = split(header, name, "/")
    isPublic = header ~ public || name[depth] == name[depth - 1] ".h"
    if (isPublic && (to < from || (module[from] " " header) in upwards)) next
    print
    crossed = 1
}

END { exit crossed }
