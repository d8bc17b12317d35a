/*
 * Tests slash commands from parsing to the rows they leave in the transcript. The first tests look
 * at names, descriptions and menu order on their own. The later ones run commands through
 * createCommands with a real transcript and catalog source, but a made-up transport and host, and
 * compare the rows, the prompt to be sent and what is given back to the text field.
 */
import { expect, test, vi } from 'vitest';
import { stubApi } from '../../api.fixture.ts';
import { setLocale } from '../../i18n/index.ts';
import type { ChatAttachment } from '../rows/index.ts';
import { ChatRunActivity } from '../runs/index.ts';
import { createTranscript, type SlashOutcome } from '../transport/index.ts';
import { createSlashCatalog } from './catalog.ts';
import { createCatalogSource } from './catalog-source.ts';
import { describeCommand } from './help.ts';
import { slashMenuRows } from './menu-rows.ts';
import { type ParsedCommand, parseBackgroundCommand, parseSlashCommand } from './parse.ts';
import { createCommands } from './run.ts';
import type { CommandHost, SlashCommandDef } from './types.ts';

/**
 * Each entry is there for a case: a name that stands twice, one the application has too, one in
 * mixed case. The aliases lead to an engine command, to a name the application has taken, from a
 * name that is a command already, to nothing, and from an alias of the application.
 */
const ENGINE_LIST = {
  pairs: [
    ['/compress', 'first'],
    ['/compress', 'second'],
    ['/help', 'the engine’s'],
    ['/poem', 'A skill'],
    ['/Meeting-Notes', 'A skill'],
  ] as [string, string][],
  canon: { '/compact': '/compress', '/h': '/help', '/poem': '/compress', '/lost': '/nothing', '/bg': '/poem' },
};

// A second slash or a blank right after the first means ordinary text, while a line break ends a
// name as a space does.
test.each([
  ['/Help me\nnow', 'help'],
  ['/etc/hosts is wrong', undefined],
  ['// a comment', undefined],
  ['/ 2', undefined],
])('%j names the command %s', (text, name) => {
  expect(parseSlashCommand(text)?.normalizedName).toBe(name);
});

test('a side question is known in any case', () => {
  // An empty string means the command came without a question, undefined that it is another
  // command.
  expect(['/BG   why ', '/btw', '/btwx y'].map(parseBackgroundCommand)).toEqual(['why', '', undefined]);
});

test('the application’s names and aliases win, and an alias hides no command', () => {
  const { resolve } = createSlashCatalog(ENGINE_LIST, 'ready');
  const found = ['help', 'h', 'compact', 'poem', 'bg', 'lost']
    .map(resolve)
    .map((it) => it && `${it.target} ${it.name}`);
  // "/h" means the engine's help, which the application's hides, so it becomes a command of its
  // own. "/compact" simply leads to compress, "/poem" stays the skill, "/bg" stays the
  // application's, and "/lost" has no target.
  expect(found).toEqual(['desktop help', 'agent h', 'agent compress', 'agent poem', 'turn btw', undefined]);
  expect(resolve('compress')?.description).toBe('first');
});

test.each(['en', 'zh-CN'])('every command of the table is described in %s', (locale) => {
  const described = createSlashCatalog(undefined, 'idle').commands.map((it) => describeCommand(it, locale));
  // A text that begins with a slash or "chat." counts as a missing description.
  expect(described.filter((text) => /^(\/|chat\.)/.test(text))).toEqual([]);
});

test('the engine’s own words stand where the language has none for the command', () => {
  const { resolve } = createSlashCatalog(ENGINE_LIST, 'ready');
  const described = (name: string, locale: string) => describeCommand(resolve(name) as SlashCommandDef, locale);
  expect(['en', 'zh-CN'].map((locale) => described('compress', locale))).toEqual(['first', '按指定重点压缩对话']);
  expect(described('poem', 'zh-CN')).toBe('A skill');
});

test('the menu leads with the best match', () => {
  const { commands } = createSlashCatalog(undefined, 'idle');
  expect(slashMenuRows(commands, '/se', 'en').map((row) => row.name)[0]).toBe('/settings');
  // The search goes by the words of the shown language too, not just by the name.
  expect(slashMenuRows(commands, '/设置', 'zh-CN').map((row) => row.name)).toContain('/settings');
});

const FILE: ChatAttachment = { id: 'f', kind: 'path-ref', name: 'a.pdf', mime: '', size: 1, path: '/a.pdf' };

// Each case has the typed text, the files with it, and what is expected: the rows left behind, the
// prompt runCommand returns, and the last call of giveBack. What a case leaves out must be
// undefined, so nothing was sent or given back.
test.each<[string, ChatAttachment[], { rows: string[]; prompt?: string; back?: [string, ChatAttachment[]] }]>([
  ['/compress', [], { rows: ['/compress', 'one\ntwo'] }],
  ['/poem rain', [], { rows: [], prompt: 'Write a poem' }],
  ['/meeting-notes today', [], { rows: [], prompt: 'Meeting-Notes today' }],
  ['/fast', [], { rows: ['error: /fast is not available on this connection.'], back: ['/fast', []] }],
  ['/new', [FILE], { rows: [], back: ['', [FILE]] }],
  ['/web cats', [FILE], { rows: [], prompt: 'Search the web for the following, and name your sources.\n\ncats' }],
  ['/explain-selection', [], { rows: [], prompt: 'Explain this passage of our conversation.\n\n> a\n> b' }],
  [
    '/compress',
    [FILE],
    { rows: ['/compress', 'error: /compress does not accept attachments'], back: ['/compress', [FILE]] },
  ],
  [
    '/Nope x',
    [FILE],
    {
      rows: ['/Nope x', 'error: Unknown command: /Nope. Type / and choose from the available menu.'],
      back: ['/Nope x', [FILE]],
    },
  ],
])('%s with %j', async (text, files, expected) => {
  setLocale('en');
  const transcript = createTranscript();
  const giveBack = vi.fn();
  const transport = () => ({
    enabled: true,
    getCommandCatalog: async () => ENGINE_LIST,
    runBackground: vi.fn(),
    async execSlash(command: string, sys: (text: string) => void): Promise<SlashOutcome> {
      // While the engine works, the loader has to be the last row.
      expect(transcript.rows().at(-1)).toMatchObject({ isSlashLoader: true });
      // Case matters here: the user typed "/meeting-notes", and only the engine's own spelling
      // gets this answer. Any other would end in the two lines below.
      if (command.startsWith('/Meeting-Notes')) return { kind: 'send', message: command.slice(1) };
      if (command.startsWith('/poem')) return { kind: 'send', message: 'Write a poem' };
      for (const line of ['one', 'two']) sys(line);
      return { kind: 'done' };
    },
  });
  const { runCommand } = createCommands({
    transcript,
    transport,
    giveBack,
    turnUnderWay: () => null,
    catalog: createCatalogSource(new ChatRunActivity(), transport),
    // The two selected lines are what "/explain-selection" quotes, each behind its own "> ".
    host: () => ({ mode: 'remote', onNewChat() {}, selectedText: () => 'a\nb' }) as CommandHost,
    lease: () => () => true,
  });
  const prompt = await runCommand(parseSlashCommand(text) as ParsedCommand, files);
  // A loader that was left behind would show up as false in this list and fail the comparison.
  const rows = transcript.rows().map((row) => 'content' in row && !('isSlashLoader' in row) && row.content);
  expect({ rows, prompt, back: giveBack.mock.lastCall }).toEqual(expected);
});

test('each answer stands below its own command, however long it took', async () => {
  // Held open by hand, so that the first command is sure to be still waiting when the second is
  // done.
  const skills = Promise.withResolvers<[]>();
  stubApi({ listInstalledSkills: () => skills.promise, getToolsets: () => [] });
  const transcript = createTranscript();
  const transport = () => ({ enabled: false, getCommandCatalog: vi.fn(), runBackground: vi.fn(), execSlash: vi.fn() });
  const { runCommand } = createCommands({
    transcript,
    transport,
    giveBack() {},
    turnUnderWay: () => null,
    catalog: createCatalogSource(new ChatRunActivity(), transport),
    host: () => ({ profile: 'default' }) as CommandHost,
    lease: () => () => true,
  });
  const run = (command: string) => runCommand(parseSlashCommand(command) as ParsedCommand, []);
  // Not awaited yet: "/tools" has to start and finish in between.
  const slow = run('/skills');
  await run('/tools');
  skills.resolve([]);
  await slow;
  const rows = transcript.rows().map((row) => 'content' in row && row.content);
  // The late answer is put below "/skills" and not at the end, where it would seem to belong to
  // "/tools".
  expect(rows).toEqual(['/skills', 'No skills installed.', '/tools', 'No toolsets found.']);
});
