/*
 * Plays one run of keys, wheel turns and scroll ends against the search hook and counts its two
 * callbacks. Order matters, as a wheel turn with focus arms the next scroll end.
 */
import { fireEvent, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useSearch } from './use-search.ts';

test('what was found can be copied, and one may look around while the bar has the focus, or until a glide rests', () => {
  const [begin, end] = [vi.fn(), vi.fn()];
  const { unmount } = renderHook(() => useSearch(begin, end));
  fireEvent.keyDown(document.body, { key: 'Control', ctrlKey: true });
  fireEvent.keyDown(document.body, { key: 'а', code: 'KeyF', ctrlKey: true }); // Cyrillic layout
  expect(begin).toHaveBeenCalledOnce();

  const focus = vi.spyOn(document, 'hasFocus').mockReturnValue(false);
  fireEvent.wheel(document.body);
  fireEvent.keyDown(document.body, { key: 'c', ctrlKey: true });
  // This event doesn't bubble; the hook hears it by capturing.
  const rest = () => fireEvent(document.body, new Event('scrollend'));
  rest();
  focus.mockReturnValue(true);
  fireEvent.wheel(document.body);
  // A new search takes away the listener that the wheel just added.
  fireEvent.keyDown(document.body, { key: 'f', ctrlKey: true });
  rest();
  fireEvent.wheel(document.body);
  expect(end).not.toHaveBeenCalled();
  rest();
  fireEvent.keyDown(document.body, { key: 'a' });
  fireEvent.pointerDown(document.body);
  expect(end).toHaveBeenCalledTimes(3);
  unmount();
});
