/*
 * Prints a line for each way of reaching code or data: direct and pointer calls, constants, cases,
 * tables, imports and sections. `call` sends its target through `callback`, and the section
 * functions go through `section`. Both pointers hold just the latest target, so each is set right
 * before its call.
 */
#include <guest.h>

// Calls every function of code.S, most of them through pointers, and reads its constants.

int add_twenty(int value);
int add_ten(int value);
int halve_even(int value);
int (*find_negate(void))(int);
int hundreds(int index);
int power(int value, int index);
int in_second_section(void);
int in_third_section(void);
int RtlUpperChar(int letter);
void missing_import(void);
extern const char words[];
extern const float numbers[3];
extern int (*const powers[2])(int);
extern u32 (*const __imp_DbgPrint)(const char* format, ...);

// The compiler cannot know what they hold, and so calls through them.
static int (*volatile callback)(int);
static int (*volatile section)(void);

static int call(int (*function)(int), int value) {
  callback = function;
  return callback(value);
}

int guest_main(void) {
  __imp_DbgPrint("callbacks: %d %d %d %d\n", add_twenty(1), call(add_ten, 1), halve_even(84),
                 call(find_negate(), 1));
  // Without the casts the floats would be passed as 64-bit doubles, which DbgPrint does not take.
  __imp_DbgPrint("constants: %s, %d %d %d\n", words, (int)numbers[0], (int)numbers[1],
                 (int)numbers[2]);
  __imp_DbgPrint("cases: %d %d %d\n", hundreds(0), hundreds(1), hundreds(2));
  __imp_DbgPrint("tables: %d %d %d %d\n", call(powers[0], 3), call(powers[1], 3), power(4, 0),
                 power(4, 1));
  __imp_DbgPrint("imports: %c\n", RtlUpperChar('x'));
  for (int i = 0; i < 3; i++) missing_import();
  section = in_second_section;
  // Saved now, because `section` changes before both results are printed.
  const int second = section();
  section = in_third_section;
  __imp_DbgPrint("sections: %d %d\n", second, section());
  return 0;
}
