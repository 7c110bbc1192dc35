/* The title's name and its two achievements. */

#include <title_data.inc>

TITLE_DATA 51454C11, "Saves"
ACHIEVEMENT 1, points=10, image=0, label="Newcomer", description="Run once.", hint="Run once."
ACHIEVEMENT 2, points=20, image=0, label="Regular", description="Run twice.", hint="Run twice."
