"""Five-field cron: minute, hour, day of the month, month, weekday; in this machine's time."""
import re
from datetime import datetime, time, timedelta

RANGES = ((0, 59), (0, 23), (1, 31), (1, 12), (0, 7))
PIECE = re.compile(r"(?:\*|(\d+)(?:-(\d+))?)(?:/([1-9]\d*))?")


def next_after(expression: str, moment: datetime) -> datetime:
    """Fails for what is no expression, or names a day that never comes."""
    fields = expression.split()
    if len(fields) != 5:
        raise ValueError(f"Invalid schedule: {expression}")
    minutes, hours, days, months, weekdays = (_values(field, *limits) for field, limits in zip(fields, RANGES))
    # Where both name days, either is enough.
    fits = all if fields[2].startswith("*") or fields[4].startswith("*") else any
    for ahead in range(8 * 366):  # a 29th of February may be eight years away
        day = moment.date() + timedelta(ahead)
        if day.month in months and fits((day.day in days, day.isoweekday() % 7 in {it % 7 for it in weekdays})):
            times = (datetime.combine(day, time(hour, minute)).astimezone() for hour in hours for minute in minutes)
            if found := next((it for it in times if it > moment), None):
                return found
    raise ValueError(f"This schedule never comes: {expression}")


def _values(field: str, lowest: int, highest: int) -> list[int]:
    values = set()
    for piece in field.split(","):
        found = PIECE.fullmatch(piece)
        if found:
            first = int(found[1] or lowest)
            last = int(found[2] or (highest if found[3] or not found[1] else first))
        if not found or not lowest <= first <= last <= highest:
            raise ValueError(f"Invalid schedule field: {field}")
        values.update(range(first, last + 1, int(found[3] or 1)))
    return sorted(values)
