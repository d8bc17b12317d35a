import { useEffect, useState } from 'react';
import { createLatest } from './latest.ts';

/** `begin()` answers a test: whether this is still the newest request of its kind, and its asker is still there. */
export function useLatest(): () => () => boolean {
  const [latest] = useState(createLatest);
  useEffect(() => latest.forget, [latest]);
  return latest.begin;
}
