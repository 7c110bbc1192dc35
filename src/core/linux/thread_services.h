#pragma once

namespace qel::thread {

// Lets the calling thread's timed waits end as close to their time as the system can.
void UsePreciseSleeps();

}  // namespace qel::thread
