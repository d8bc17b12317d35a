/** How Node, Python, SQLite and Windows say it. */
export const FULL_DISK =
  /No space left on device|Disk quota exceeded|\[Errno 28\]|\b(?:ENOSPC|EDQUOT)\b|WinError 112\b|database or disk is full/i;
