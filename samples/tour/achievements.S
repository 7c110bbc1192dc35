/* The title's name, its icon and its two achievements. */

#include <title_data.inc>

TITLE_DATA 51454C01, "Grand Tour"
IMAGE TITLE, "icon.png"
IMAGE 1, "start.png"
IMAGE 2, "end.png"
ACHIEVEMENT 1, points=10, image=1, label="Under Way", description="You have seen the first station.", \
  hint="See the first station."
ACHIEVEMENT 2, points=25, image=2, label="Round Trip", description="You have seen \"everything\".", \
  hint="See everything."
