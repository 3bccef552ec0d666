// The part of a C library that programs carry with them. Wine for this processor mixes up what
// follows the format of printf, so that function is here, too, as far as tests use it.
#include <stdarg.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

int main(int count, char** arguments);
int _configure_narrow_argv(int mode);
int _initialize_narrow_environment(void);

void mainCRTStartup(void) {
  _configure_narrow_argv(2);
  _initialize_narrow_environment();
  exit(main(__argc, __argv));
}

void __main(void) {}

int printf(const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  for (; *format != 0; format++) {
    if (*format != '%') {
      putchar(*format);
      continue;
    }
    int longs = 0;
    while (*++format == 'l') longs++;
    char text[64];
    if (*format == 's') {
      fputs(va_arg(arguments, char*), stdout);
      continue;
    }
    if (*format == 'g') {
      _gcvt(va_arg(arguments, double), 6, text);
      size_t size = strlen(text);
      if (text[size - 1] == '.') text[size - 1] = 0;
    } else {
      _i64toa(longs == 2 ? va_arg(arguments, long long) : va_arg(arguments, int), text, 10);
    }
    fputs(text, stdout);
  }
  va_end(arguments);
  return 0;
}
