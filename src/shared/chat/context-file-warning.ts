/** The engine left out the middle of a project's context file, because the file is too long. */
interface ContextFileTruncation {
  filename: string;
  actualChars: number;
  limitChars: number;
}

const CONTEXT_FILE_TRUNCATION_RE = /Context file (.+?) TRUNCATED:\s*(\d+) chars exceeds limit of (\d+)/;

export function parseContextFileTruncation(text: string): ContextFileTruncation | undefined {
  const [, filename = '', actual, limit] = CONTEXT_FILE_TRUNCATION_RE.exec(text) ?? [];
  const actualChars = Number(actual);
  const limitChars = Number(limit);
  if (!Number.isSafeInteger(actualChars) || !Number.isSafeInteger(limitChars)) return undefined;
  return { filename: filename.trim(), actualChars, limitChars };
}
