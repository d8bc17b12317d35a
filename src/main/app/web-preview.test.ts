import { expect, test, vi } from 'vitest';
import type { Caller, Port, WebViewOptions } from '../../platform/types.ts';
import { serveWebPreviews } from './web-preview.ts';

test('a preview lives as long as its line, and gets none while the data root is locked', () => {
  let locked = false;
  const view = { send: vi.fn(), close: vi.fn() };
  const open = vi.fn((_: WebViewOptions) => view);
  const serve = serveWebPreviews({ open, closeAll: async () => {} }, () => locked);
  const line = (): Port => ({ post: vi.fn(), close: vi.fn() });

  const first = line();
  serve({} as Caller, first, 1);
  first.onMessage?.('a command');
  expect(view.send).toHaveBeenCalledWith('a command');
  first.onClose?.();
  expect(view.close).toHaveBeenCalledOnce();

  locked = true;
  const second = line();
  serve({} as Caller, second, 1);
  expect(second.close).toHaveBeenCalledOnce();
  expect(open).toHaveBeenCalledOnce();
});
