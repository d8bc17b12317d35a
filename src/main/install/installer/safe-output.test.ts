import { expect, test, vi } from 'vitest';
import { createSafeOutput, type OutputStream } from './safe-output.ts';

function listen(platform: NodeJS.Platform = 'linux') {
  const shown: string[] = [];
  const setBackendSelfCheck = vi.fn();
  const emit = (text: string, stream: OutputStream) => void shown.push(`${stream[3]}:${text}`);
  const output = createSafeOutput({ emit, lease: () => true, setBackendSelfCheck, platform });
  return { output, shown, setBackendSelfCheck };
}

test('a secret split over two chunks, and letters split in the middle', () => {
  const { output, shown } = listen();
  const word = Buffer.from('é安\n');
  output.push('export API_', 'stdout');
  output.push(word.subarray(0, 1), 'stderr');
  output.push('KEY=abc\nfine', 'stdout');
  output.push(word.subarray(1), 'stderr');
  output.finish();
  output.push('too late\n');
  expect(shown).toEqual(['o:[installer output redacted]\n', 'e:é安\n', 'o:fine\n']);
});

test('a private key is left out on its own stream only', () => {
  const { output, shown } = listen();
  output.push('-----BEGIN RSA PRIVATE KEY-----\nMIIE\n', 'stdout');
  output.push('meanwhile\n', 'stderr');
  output.push('-----END RSA PRIVATE KEY-----\ndone\n', 'stdout');
  const hidden = 'o:[private key output omitted]\n';
  expect(shown).toEqual([hidden, hidden, 'e:meanwhile\n', hidden, 'o:done\n']);
});

test('findings of the engine go into the self-check, not on the screen', () => {
  const { output, shown, setBackendSelfCheck } = listen();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const issues = [{ category: 'missing_module', module: 'yaml' }];
  const line = JSON.stringify({ schemaVersion: 1, status: 'warn', exitCode: 1, issues });
  output.push(`QUORVEL_CORE_DIAGNOSTIC=${line}\nQUORVEL_CORE_DIAGNOSTIC=broken\n`, 'stdout');
  expect(setBackendSelfCheck).toHaveBeenCalledWith(expect.any(Function), { state: 'incomplete', issues });
  expect(shown).toEqual(['o:QUORVEL_CORE_DIAGNOSTIC=broken\n']);
});

test('lines without end, and the Chinese code page of Windows', () => {
  const { output, shown } = listen('win32');
  for (let part = 0; part < 5; part++) output.push('x'.repeat(8000), 'stdout');
  output.push(Buffer.from([10, 0xb0, 0xb2, 0xd7, 0xb0, 13, 10]), 'stdout');
  expect(shown).toEqual(['o:[oversized installer line omitted]\n', 'o:安装\n']);
});

test('why an installation on Windows failed', () => {
  const { output } = listen('win32');
  expect(output.failureCause()).toBeUndefined();
  output.push('[git-stage] role=candidate phase=target.started exit=na\n', 'stdout');
  output.push('12:00 [git-stage] role=candidate phase=target.exited took=1 exit=127\n', 'stdout');
  expect(output.failureCause()).toBe('git-missing');
});
