/*
 * Reduces console calls, uncaught exceptions and logged errors to one shape with level, text,
 * source and line. `readLine` picks the fields by the kind of event, then `consoleLine` masks
 * token values in text and source before a caller sees them. Other events give null.
 */
import type { BrowserEvent } from '../browser/pipe.ts';
import type { ConsoleLine } from '../types.ts';

/** The page's console line in a browser event, null for other events. `isMainFrame` tells whose context spoke. */
export function consoleLine(event: BrowserEvent, isMainFrame: (context: number) => boolean): ConsoleLine | null {
  const line = readLine(event, isMainFrame);
  return line && { ...line, text: hideTokens(line.text), source: hideTokens(line.source) };
}

/** The browser's error for a failed connection holds its whole address, with the key in it. */
function hideTokens(text: string): string {
  // The value ends at `&`, white space, a quote, `#` or `)`: `?token=abc&x=1` becomes
  // `?token=…&x=1`.
  return text.replace(/\btoken=[^&\s"'#)]+/gi, 'token=…');
}

const LEVELS: Record<string, ConsoleLine['level']> = {
  debug: 'debug',
  verbose: 'debug',
  warning: 'warning',
  error: 'error',
  assert: 'error',
};

function readLine({ method, params }: BrowserEvent, isMainFrame: (context: number) => boolean): ConsoleLine | null {
  switch (method) {
    case 'Runtime.consoleAPICalled': {
      // The stack may be missing. The browser counts lines from zero, so 0 becomes 1, and an
      // unknown place gives -1 + 1 = 0.
      const place = params.stackTrace?.callFrames[0];
      return {
        level: LEVELS[params.type] ?? 'info',
        text: params.args.map((arg: { value?: unknown; description?: string }) => textOf(arg)).join(' '),
        source: place?.url ?? '',
        line: (place?.lineNumber ?? -1) + 1,
        mainFrame: isMainFrame(params.executionContextId),
      };
    }
    case 'Runtime.exceptionThrown': {
      const { text, exception, url, lineNumber, executionContextId, stackTrace } = params.exceptionDetails;
      return {
        level: 'error',
        text: `${text} ${exception ? textOf(exception) : ''}`.trim(),
        source: url ?? stackTrace?.callFrames[0]?.url ?? '',
        line: lineNumber + 1,
        mainFrame: isMainFrame(executionContextId),
      };
    }
    case 'Log.entryAdded': {
      const { level, text, url, lineNumber } = params.entry;
      // Entries below an error are dropped. The rest name no context here, so they count as the
      // main frame's.
      if (level !== 'error') return null;
      return { level, text, source: url ?? '', line: (lineNumber ?? -1) + 1, mainFrame: true };
    }
    default:
      return null;
  }
}

function textOf({ value, description }: { value?: unknown; description?: string }): string {
  // Without a plain value, as for a function, the browser's description is used. Null counts as an
  // object here and becomes `null` as JSON.
  if (value === undefined) return description ?? 'undefined';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
