import { act } from '@testing-library/react';
import { vi } from 'vitest';

/** The test says what is in sight: its page has no size. */
export function stubSight(): (isInSight: boolean) => void {
  let look: (entries: { isIntersecting: boolean }[]) => void = () => {};
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe() {}
      disconnect() {}
      constructor(callback: typeof look) {
        look = callback;
      }
    },
  );
  return (isIntersecting) => act(() => look([{ isIntersecting }]));
}
