# Writes OUTPUT, the source that tells the launcher which game it supports, from IMAGE and TITLE_ID.
file(SHA256 ${IMAGE} digest)
file(WRITE ${OUTPUT} "#include \"game_files.h\"

const char orrun::kGameDigest[] = \"${digest}\";
const char orrun::kTitleId[] = \"${TITLE_ID}\";
")
