import { readFileSync } from 'node:fs';

/** Prints the comment at the top of a script, which says how it is used. */
export function printHelp(script: string): void {
  const [comment = ''] = readFileSync(script, 'utf8').split('\n */', 1);
  console.log(comment.replace(/^(\/\*\*\n| \* ?)/gm, ''));
}
