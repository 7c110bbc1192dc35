#pragma once

#include <qel/system/achievement_manager.h>
#include <qel/system/util/xdbf.h>

#include <vector>

namespace qel::system {

// The achievements in a title's data, in the user's language if the title has it. Invalid data has
// none.
std::vector<AchievementInfo> ReadTitleAchievements(const util::XdbfGameData& data);

}  // namespace qel::system
