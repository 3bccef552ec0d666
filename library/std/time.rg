# Clocks, and dates of the calendar in UTC.

foreign Services("runtime"):
    wall_clock() -> float
    monotonic_clock() -> int

Clock:
    # Seconds since the beginning of 1970.
    now() -> float:
        return Services.wall_clock()

    # Microseconds of a clock that is never set.
    ticks() -> int:
        return Services.monotonic_clock()

Date:
    year = int
    month = int
    day = int
    hour = int
    minute = int
    second = int
    weekday = int

    # Days are counted from the first of March of the year 0, so that a leap day ends its year; 146097
    # days are 400 years.
    init(seconds=int):
        days = seconds // 86400
        rest = seconds % 86400
        self.hour = rest / 3600
        self.minute = rest % 3600 / 60
        self.second = rest % 60
        self.weekday = (days + 3) % 7 + 1

        shifted = days + 719468
        era = shifted // 146097
        day_of_era = shifted % 146097
        year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365
        day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100)
        month_from_march = (5 * day_of_year + 2) / 153
        self.day = day_of_year - (153 * month_from_march + 2) / 5 + 1
        self.month = month_from_march + 3 if month_from_march < 10 else month_from_march - 9
        self.year = era * 400 + year_of_era + (1 if month_from_march > 9 else 0)

    seconds() -> int:
        year = self.year - (1 if self.month < 3 else 0)
        month_from_march = (self.month + 9) % 12
        era = year // 400
        year_of_era = year % 400
        day_of_year = (153 * month_from_march + 2) / 5 + self.day - 1
        day_of_era = year_of_era * 365 + year_of_era / 4 - year_of_era / 100 + day_of_year
        days = era * 146097 + day_of_era - 719468
        return days * 86400 + self.hour * 3600 + self.minute * 60 + self.second

    to_text() -> string:
        date = f"{_Digits.padded(self.year, 4)}-{_Digits.padded(self.month, 2)}-{_Digits.padded(self.day, 2)}"
        return f"{date} {_Digits.padded(self.hour, 2)}:{_Digits.padded(self.minute, 2)}:{_Digits.padded(self.second, 2)}"

_Digits:
    padded(number=int, width=int) -> string:
        text = to_text(abs(number))
        while length(text) < width:
            text = "0" + text
        return "-" + text if number < 0 else text
