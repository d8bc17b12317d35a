/*
 * Checks that a server test which outlives its page still reports its result in a toast, and that
 * the page opened meanwhile reads its list again and works with the new scope.
 */
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import { Toasts } from '../../ui/index.ts';
import { McpManagement } from './management.tsx';

test('whoever looks elsewhere during a test hears how it ended, and can go on with the list', async () => {
  await setLocale('en');
  const tested = Promise.withResolvers<object>();
  // Each listing gets a scope of its own: '1' for the first page, '2' for the second, '3' for the
  // reading that the late result sets off.
  let listings = 0;
  const server = { name: 'words', transport: 'stdio', detail: '', envNames: [], headerNames: [], enabled: true };
  const setMcpServerEnabled = vi.fn(() => ({ success: true }));
  stubApi({
    listMcpServers: () => ({ scope: `${++listings}`, servers: [server] }),
    testMcpServer: () => tested.promise,
    setMcpServerEnabled,
  });
  render(<Toasts closeLabel="Close" />);
  const open = () => render(<McpManagement profile="work" profileLabel="Work" catalogAllowed={false} />);
  const { unmount } = open();
  fireEvent.click(await screen.findByRole('button', { name: 'Test' }));
  unmount();
  open();
  await screen.findByText('words');
  await act(async () => tested.resolve({ success: true, tools: [] }));
  await screen.findByText('words: MCP server connected. 0 tools found.');
  fireEvent.click(screen.getByRole('switch'));
  // Scope '3' proves the re-reading: with the second page's first listing it would still be '2'.
  await waitFor(() => expect(setMcpServerEnabled).toHaveBeenCalledWith('words', false, 'work', '3'));
});
