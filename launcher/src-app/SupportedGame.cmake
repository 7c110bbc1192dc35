# Writes OUTPUT, the source that defines the game supported by the launcher, from IMAGE and TITLE_ID.
file(SHA256 ${IMAGE} digest)
file(WRITE ${OUTPUT} "#include \"game_files.h\"

const char orrun::kGameDigest[] = \"${digest}\";
const char orrun::kTitleId[] = \"${TITLE_ID}\";
")
