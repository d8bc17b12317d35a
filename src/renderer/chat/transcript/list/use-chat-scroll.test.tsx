/*
 * Runs the scroll hook against a region whose sizes are set by hand. Each test gets its handles
 * from `open`, changes sizes with `resize`, and calls `settle` to play the resize observer, which
 * makes the hook catch up. A scroll fired between the two reaches the hook while it still
 * remembers the old offset and width.
 */
import { act, fireEvent, render } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { useChatScroll } from './use-chat-scroll.ts';

function Region() {
  const { container, content } = useChatScroll(true);
  return (
    <section ref={container}>
      <div ref={content}>
        <button type="button" aria-expanded="false" />
      </div>
    </section>
  );
}

/** A scrolling region of which only the sizes are real. */
function open() {
  let onResize = () => {};
  vi.stubGlobal(
    'ResizeObserver',
    class {
      constructor(told: () => void) {
        onResize = told;
      }
      observe() {}
      disconnect() {}
    },
  );
  const region = render(<Region />).container.firstElementChild as HTMLElement;
  const size = { scrollHeight: 1000, clientHeight: 400, clientWidth: 800 };
  let top = 0;
  const end = () => size.scrollHeight - size.clientHeight;
  for (const name of ['scrollHeight', 'clientHeight', 'clientWidth'] as const)
    Object.defineProperty(region, name, { get: () => size[name] });
  Object.defineProperty(region, 'scrollTop', {
    // Clamped on reading too: when the height falls from 2000 to 1500 with 270 in sight, 1730
    // reads as 1230.
    get: () => Math.min(top, end()),
    set: (to) => (top = Math.min(to, end())),
  });
  return {
    scrollTo: (to: number) => fireEvent.scroll(region, { target: { scrollTop: to } }),
    resize: (change: Partial<typeof size>) => void Object.assign(size, change),
    settle: () => act(() => onResize()),
    below: () => end() - region.scrollTop,
    top: () => region.scrollTop,
    unfold: () => fireEvent.click(region.querySelector('button') as HTMLElement),
  };
}

test('the end stays in sight through zoom and folding, until the user goes up', () => {
  const { scrollTo, resize, settle, below, top } = open();
  settle();
  expect(below()).toBe(0);

  resize({ scrollHeight: 2000, clientHeight: 270, clientWidth: 530 });
  // The width is no longer the remembered 800, so going from 600 to 400 doesn't count as a way up.
  scrollTo(400); // zoomed: the same place in larger pixels
  settle();
  expect(below()).toBe(0);

  resize({ scrollHeight: 1500 });
  scrollTo(1230); // something was folded, and the end came up by itself
  resize({ scrollHeight: 1800 });
  settle();
  expect(below()).toBe(0);

  // Below the last 1530 with 230 pixels still under the edge, so following stops.
  scrollTo(1300);
  resize({ scrollHeight: 2500 });
  settle();
  expect(top()).toBe(1300);
});

test('what the user unfolds at the end opens under the pointer', () => {
  const { resize, settle, top, unfold } = open();
  settle();
  unfold();
  resize({ scrollHeight: 1800 });
  // The click is still fresh and 800 pixels lie below, so the offset stays at 600.
  settle();
  expect(top()).toBe(600);
});
