/**
 * Chinese leaves no blank behind an address, and Markdown's reader takes all up to the next blank for its part. So a
 * blank stands there while the text is read; its mark tells it from the writer's own.
 */
const END = ' \ufdd2';
const BEFORE_CHINESE_MARK =
  /(?<!\]\(\s*|<)\b(?:https?:\/\/|www\.)[^\s<>‘’“”—…、。〈-】〔-〟！（），．：；？～]+(?=[‘’“”—…、。〈-】〔-〟！（），．：；？～])/g;

export const withAddressEnds = (text: string): string => text.replace(BEFORE_CHINESE_MARK, `$&${END}`);

interface Node {
  value?: string;
  url?: string;
  children?: Node[];
}

/** A step for the Markdown reader: takes the blanks out again. */
export function dropAddressEnds() {
  function drop(node: Node): void {
    node.value &&= node.value.replaceAll(END, '').replaceAll(END.trim(), '');
    node.url &&= node.url.replaceAll(encodeURI(END), '').replaceAll(END, '');
    node.children?.forEach(drop);
  }
  return drop;
}
