export type YamlFaultCode =
  /** The engine couldn't read the text either. */
  | 'yaml-unreadable'
  | 'yaml-repeated-key'
  | 'yaml-bad-path'
  /** The path leads through a text, or past the end of a list. */
  | 'yaml-no-container'
  /** The change would reach further than was asked, as through an anchor that others refer to. */
  | 'yaml-unverified';

/** Why a text can't be read or changed. It never quotes the text, whose lines may hold keys. */
export class YamlFault extends Error {
  readonly code: YamlFaultCode;
  /** Counted from 1. */
  readonly line?: number;
  readonly key?: string;

  constructor(code: YamlFaultCode, place: { line?: number; key?: string } = {}) {
    super(code);
    this.code = code;
    this.line = place.line;
    this.key = place.key;
  }
}

export function lineNumber(text: string, at: number): number {
  return text.slice(0, at).split('\n').length;
}
