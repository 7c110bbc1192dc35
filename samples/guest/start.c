/*
 * Defines guest_entry, which leads into the guest_main linked with it.
 */
#include <guest.h>

int guest_main(void);

GUEST_ENTRY(guest_entry, guest_main);
