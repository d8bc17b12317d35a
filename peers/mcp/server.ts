/**
 * A small MCP server with two tools.
 *
 *     node peers/mcp/server.ts              over standard input and output
 *     node peers/mcp/server.ts --port N     over HTTP, on loopback; with MCP_KEY only for "Authorization: Bearer KEY"
 *     … --hang | --flood                    never answers | prints without end
 */
import { createServer } from 'node:http';
import { createInterface } from 'node:readline';
import { json } from 'node:stream/consumers';
import { parseArgs } from 'node:util';

interface Message {
  /**
   * Absent in a notification, which gets no answer; `answerTo` decides by this alone.
   */
  id?: number | string;
  method: string;
  params?: { name?: string; arguments?: Record<string, string> };
}

const DAY_MS = 86_400_000;
/**
 * `takes` supplies both the required names and the properties of the schema in `tools/list`, where
 * each argument is a string. Calls aren't checked against that schema, so each `run` has defaults
 * for missing arguments.
 */
const TOOLS = [
  {
    name: 'count_words',
    description: 'Counts the words of a text',
    takes: ['text'],
    // The segmenter also returns spaces and punctuation as segments, and `isWordLike` drops them:
    // "Hi, you!" gives 2 words. It doesn't depend on spaces, so it suits languages written without
    // them.
    run: ({ text = '' }) =>
      `${[...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text)].filter((it) => it.isWordLike).length} words`,
  },
  {
    name: 'days_between',
    description: 'Counts the days from one date to another',
    takes: ['from', 'to'],
    // From 2025-01-01 to 2025-01-31 gives 30 days, and the reverse gives -30. A missing or
    // unreadable date gives "NaN days".
    run: ({ from = '', to = '' }) => `${Math.round((Date.parse(to) - Date.parse(from)) / DAY_MS)} days`,
  },
];

/**
 * Returns an object with either `result` or `error`, which `answerTo` spreads into the JSON-RPC
 * envelope.
 */
function outcomeOf({ method, params }: Message) {
  if (method === 'initialize') {
    return {
      result: {
        protocolVersion: '2025-06-18',
        capabilities: { tools: {} },
        serverInfo: { name: 'counting', version: '1.0.0' },
      },
    };
  }
  if (method === 'tools/list') {
    const tools = TOOLS.map(({ name, description, takes }) => ({
      name,
      description,
      inputSchema: {
        type: 'object',
        required: takes,
        properties: Object.fromEntries(takes.map((it) => [it, { type: 'string' }])),
      },
    }));
    return { result: { tools } };
  }
  // False for any other method and undefined for an unknown tool, so both end in the same error,
  // which names the tool if there is one and otherwise the method.
  const tool = method === 'tools/call' && TOOLS.find(({ name }) => name === params?.name);
  if (!tool) return { error: { code: -32601, message: `Unknown: ${params?.name ?? method}` } };
  return { result: { content: [{ type: 'text', text: tool.run(params?.arguments ?? {}) }] } };
}

/** Nothing for a notification. */
const answerTo = (message: Message) =>
  message.id === undefined ? undefined : JSON.stringify({ jsonrpc: '2.0', id: message.id, ...outcomeOf(message) });

export const createMcpServer = (key?: string) =>
  createServer(async (request, response) => {
    // Decided before the body is read. Without a key, every request passes.
    if (key && request.headers.authorization !== `Bearer ${key}`) return response.writeHead(401).end();
    const message = await json(request).catch(() => undefined); // answered below
    if (!message) return response.writeHead(400).end();
    const answer = answerTo(message as Message);
    // A notification has no answer: it gets 202 and an empty body.
    response.writeHead(answer ? 200 : 202, { 'Content-Type': 'application/json' }).end(answer);
  });

if (import.meta.main) {
  const { values } = parseArgs({
    options: { port: { type: 'string' }, hang: { type: 'boolean' }, flood: { type: 'boolean' } },
    allowPositionals: true,
  });
  // The timer does nothing but keep the process alive, with its input unread. `--hang` wins over
  // `--flood`, and both win over `--port`.
  if (values.hang) setInterval(() => {}, 1000);
  else if (values.flood) setInterval(() => process.stderr.write('still here\n'.repeat(10_000)), 1);
  else if (values.port) createMcpServer(process.env.MCP_KEY).listen(Number(values.port), '127.0.0.1');
  else {
    // One JSON message per line; the loop, and with it the process, ends when the input closes.
    for await (const line of createInterface(process.stdin)) {
      const answer = answerTo(JSON.parse(line));
      if (answer) console.log(answer);
    }
  }
}
