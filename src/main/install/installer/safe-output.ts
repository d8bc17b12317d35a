import { parseCoreDiagnostic } from '../../../shared/engine/diagnostics.ts';
import {
  type createSelfCheckRecord,
  logCoreDiagnostic,
  redactInstallerText,
  removeControlSequences,
} from '../../engine-state/index.ts';
import type { RootLease } from '../../roots/index.ts';
import { captureOutputRecorder } from '../attempt-log/index.ts';
import { createFailureHints } from './failure-hints.ts';
import { createLineSplitter } from './output-lines.ts';

export type OutputStream = 'system' | 'stdout' | 'stderr';

const KEY_BEGINS = /-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----/;
const KEY_ENDS = /-----END [A-Z0-9 ]*PRIVATE KEY-----/;

export interface SafeOutputOptions {
  /** Gets each line, redacted, with its line feed. */
  emit: (text: string, stream: OutputStream) => void;
  lease: RootLease;
  setBackendSelfCheck: ReturnType<typeof createSelfCheckRecord>['setBackendSelfCheck'];
  platform?: NodeJS.Platform;
}

/** What an installer prints passes through here line by line before anybody sees it or it is recorded. */
export function createSafeOutput({ emit, lease, setBackendSelfCheck, platform = process.platform }: SafeOutputOptions) {
  const record = captureOutputRecorder();
  const hints = createFailureHints(platform);
  const streams = new Map<OutputStream, ReturnType<typeof openStream>>();
  let closed = false;

  function openStream(stream: OutputStream) {
    let insideKey = false;
    return createLineSplitter(stream === 'system' ? 'linux' : platform, (raw) => {
      const line = removeControlSequences(raw.replace(/\r$/, ''));
      if (!insideKey) hints.read(line);
      insideKey ||= KEY_BEGINS.test(line);
      if (!insideKey && takeDiagnostic(line)) return;
      const text = `${insideKey ? '[private key output omitted]' : redactInstallerText(line)}\n`;
      if (KEY_ENDS.test(line)) insideKey = false;
      record('output', { stream, text });
      emit(text, stream);
    });
  }

  /** The engine's own findings are neither shown nor recorded as text. */
  function takeDiagnostic(line: string): boolean {
    const diagnostic = parseCoreDiagnostic(line);
    if (!diagnostic) return false;
    record('core-diagnostic', { diagnostic });
    if (lease()) logCoreDiagnostic(diagnostic);
    setBackendSelfCheck(lease, { state: 'incomplete', issues: diagnostic.issues });
    return true;
  }

  function flush(): void {
    for (const stream of streams.values()) stream.flush();
  }

  return {
    /** A line of the application's own, shown as it stands: in our own words "password" is no secret. */
    tell(text: string): void {
      record('output', { stream: 'system', text });
      emit(text, 'system');
    },
    push(chunk: string | Buffer, name: OutputStream = 'system'): void {
      if (closed) return;
      const stream = streams.get(name) ?? openStream(name);
      streams.set(name, stream);
      stream.push(typeof chunk === 'string' ? Buffer.from(chunk) : chunk);
    },
    flush,
    finish(): void {
      flush();
      closed = true;
      streams.clear();
    },
    failureCause: hints.cause,
  };
}
