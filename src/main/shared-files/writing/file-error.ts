import type { filesEn } from '../../../shared/i18n/en/files.ts';
import { DEFAULT_ACTIVE_LOCALE, t } from '../../../shared/i18n/index.ts';
import { YamlFault, type YamlFaultCode } from '../yaml/fault.ts';

type FileErrorCode =
  | YamlFaultCode
  | 'yaml-no-scalar'
  | 'env-unreadable'
  | 'env-bad-key'
  | 'env-bad-value'
  /** Somebody else wrote the file again and again, or since the caller read it. */
  | 'file-changed'
  | 'file-busy'
  | 'disk-full'
  | 'file-read-only'
  | 'file-unreadable'
  | 'file-not-utf8';

interface FilePlace {
  file: string;
  /** Counted from 1. */
  line?: number;
  key?: string;
}

let locale = (): string => DEFAULT_ACTIVE_LOCALE;

/** The user's language is itself kept in one of these files, so it is handed in from above. */
export function explainFileErrorsIn(language: () => string): void {
  locale = language;
}

/** Why a file was left as it is. The message is for the user, in their language, and never quotes the file. */
export class EngineFileError extends Error {
  readonly code: FileErrorCode;
  readonly file: string;
  readonly line?: number;
  readonly key?: string;

  constructor(code: FileErrorCode, { file, line, key }: FilePlace) {
    const place = line ? t('files.atLine', locale(), { file, line }) : file;
    super(t('files.withPlace', locale(), { text: t(`files.errors.${code}`, locale(), { key: key ?? '' }), place }));
    this.code = code;
    this.file = file;
    this.line = line;
    this.key = key;
  }
}

/** Why a change of models or keys was not made, in the user's language. */
export const refusedChange = (reason: keyof typeof filesEn.refusals, options?: ErrorOptions): Error =>
  new Error(t(`files.refusals.${reason}`, locale()), options);

/** Runs a write that can be done without. False when the file is its owner's alone to change. */
export function unlessReadOnly(write: () => void): boolean {
  try {
    write();
    return true;
  } catch (error) {
    if (error instanceof EngineFileError && error.code === 'file-read-only') return false;
    throw error;
  }
}

/** Runs work on the YAML of a file; a fault that it meets gets the file's name. */
export function inYamlFile<T>(file: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    throw error instanceof YamlFault
      ? new EngineFileError(error.code, { file, line: error.line, key: error.key })
      : error;
  }
}
