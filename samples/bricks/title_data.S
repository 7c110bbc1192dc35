/* The title's name, its icon and its one achievement. */

#include <title_data.inc>

TITLE_DATA 51454C02, "Bricks"
IMAGE TITLE, "icon.png"
IMAGE 1, "icon.png"
ACHIEVEMENT 1, points=10, image=1, label="First Brick", description="You broke a brick.", hint="Break a brick."
