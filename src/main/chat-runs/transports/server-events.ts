/** The events of a text/event-stream, however its pieces are cut. An event without a name has the empty one. */
export async function* serverEvents(pieces: AsyncIterable<string>): AsyncGenerator<{ name: string; data: string }> {
  let [rest, name] = ['', ''];
  let data: string[] = [];
  for await (const piece of pieces) {
    const lines = piece.split('\n');
    lines[0] = rest + lines[0];
    rest = lines.pop() ?? '';
    for (const line of lines.map((whole) => whole.replace(/\r$/, ''))) {
      if (line.startsWith('event:')) name = line.slice('event:'.length).trim();
      if (line.startsWith('data:')) data.push(line.slice('data:'.length).replace(/^ /, ''));
      if (line !== '') continue;
      if (data.length > 0) yield { name, data: data.join('\n') };
      [name, data] = ['', []];
    }
  }
}
