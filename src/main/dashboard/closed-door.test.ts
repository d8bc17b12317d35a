import { expect, test } from 'vitest';
import { createClosedDoor } from './closed-door.ts';

test('a message waits until every server that is being ended has gone, be it in vain', async () => {
  const { whileClosed, whenOpen } = createClosedDoor();
  const heard: string[] = [];
  const refused = whileClosed(async () => {
    heard.push('one');
    throw new Error('resists');
  });
  const other = whileClosed(async () => heard.push('other'));
  await Promise.all([whenOpen().then(() => heard.push('message')), expect(refused).rejects.toThrow('resists'), other]);
  expect(heard).toEqual(['one', 'other', 'message']);
  await whenOpen();
});
