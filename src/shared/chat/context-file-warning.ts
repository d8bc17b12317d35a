/** The engine left out the middle of a project's context file, because the file is too long. */
export interface ContextFileTruncation {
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

/** The text with each warning line replaced by a notice for the user; nothing when it holds no warning. */
export function contextFileTruncationFallbackText(text: string): string | undefined {
  let found = false;
  const lines = text.split(/(\r?\n)/).map((line) => {
    const warning = parseContextFileTruncation(line);
    if (!warning) return line;
    found = true;
    return notice(warning);
  });
  return found ? lines.join('') : undefined;
}

const notice = ({ filename, actualChars, limitChars }: ContextFileTruncation): string =>
  `项目规则文件 ${filename} 过长（${count(actualChars)} 字符，当前上限 ${count(limitChars)}），已保留开头和结尾，中间部分未载入。请精简该文件后新建聊天。`;

const count = (value: number): string => value.toLocaleString('en-US');
