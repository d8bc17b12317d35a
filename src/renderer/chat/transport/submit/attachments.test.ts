/*
 * Checks how attachments are uploaded before a prompt is submitted, and how the resulting
 * references are set around its text. The fake client answers from a fixed list, so the order of
 * replies decides which upload succeeds.
 */
import { expect, test, vi } from 'vitest';
import type { DashboardSocket } from '../../../../shared/dashboard/socket.ts';
import type { ChatAttachment } from '../../rows/index.ts';
import { dashboardPromptTextWithAttachmentRefs, syncDashboardAttachmentsForSubmit } from './attachments.ts';

const about = { mime: '', size: 1 };
const image: ChatAttachment = {
  ...about,
  id: '1',
  kind: 'image',
  name: 'a/b.png',
  dataUrl: 'data:image/png;base64,AA',
};
const notes: ChatAttachment = { ...about, id: '2', kind: 'text-file', name: 'né.txt', text: 'é' };
const folder: ChatAttachment = { ...about, id: '3', kind: 'folder-ref', name: 'my docs', path: '/my docs' };

function engine(...replies: object[]) {
  // Replies are used up in order: an `Error` is thrown, and once the list is empty each request
  // gets `{}`.
  const request = vi.fn(async (_method: string, _params: object) => {
    const reply = replies.shift() ?? {};
    if (reply instanceof Error) throw reply;
    return reply;
  });
  return { request, client: { request } as unknown as DashboardSocket };
}

test('images go first; files stand before the text, folders after it', async () => {
  const { client, request } = engine({ attached: true }, { attached: true, ref_text: '@file:"/x"' });
  const { refs } = await syncDashboardAttachmentsForSubmit(client, 's', [folder, notes, image], () => {});
  // The folder causes no request. The picture's name loses its path, `a/b.png` becoming `b.png`,
  // and `é` is encoded as UTF-8, whose two bytes give `w6k=`.
  expect(request.mock.calls).toEqual([
    ['image.attach_bytes', { session_id: 's', content_base64: 'AA', filename: 'b.png' }],
    ['file.attach', { session_id: 's', name: 'né.txt', data_url: 'data:text/plain;charset=utf-8;base64,w6k=' }],
  ]);
  expect(dashboardPromptTextWithAttachmentRefs(' Sum up ', refs)).toBe('@file:"/x"\n\nSum up\n\n@folder:"/my docs"');
});

test('an engine without these methods has taken nothing; half an upload is a failure', async () => {
  const unknown = new Error('unknown method: image.attach_bytes');
  const first = syncDashboardAttachmentsForSubmit(engine(unknown).client, 's', [image, notes], () => {});
  expect(await first).toEqual({ handled: false, refs: [] });
  // The same error now comes after the picture was taken, so it must reach the caller instead of
  // counting as not handled.
  const second = syncDashboardAttachmentsForSubmit(
    engine({ attached: true }, unknown).client,
    's',
    [image, notes],
    () => {},
  );
  await expect(second).rejects.toBe(unknown);
});
