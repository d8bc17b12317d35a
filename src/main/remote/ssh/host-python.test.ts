/** Hosts run the programs with their own `python3`, which on many servers is still 3.6. */
import { execFileSync } from 'node:child_process';
import { globSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseAst } from 'vite';
import { expect, test } from 'vitest';

/** Words of the standard library that came later, as an attribute or as a keyword of a call. */
const NEWER_WORDS = `
  capture_output text missing_ok dirs_exist_ok strict
  CLOCK_BOOTTIME CLOCK_UPTIME time_ns perf_counter_ns monotonic_ns fromisoformat UTC
  removeprefix removesuffix isascii bit_count is_relative_to with_stem hardlink_to
  nullcontext cache cached_property singledispatchmethod pairwise batched prod isqrt comb perm dist lcm
  randbytes create_server has_dualstack_ipv6 ThreadingHTTPServer get_running_loop to_thread TaskGroup reconfigure
  backup serialize deserialize autocommit blobopen getlimit pidfd_open memfd_create
`.split(/\s+/);
const NEWER_MODULES = [
  'dataclasses',
  'contextvars',
  'graphlib',
  'zoneinfo',
  'tomllib',
  'importlib.resources',
  'importlib.metadata',
];

/**
 * Parses each program without running it; `feature_version` makes the parser refuse much of the
 * later syntax and needs Python 3.8 or newer on the machine that tests. A word counts wherever it
 * is an attribute or a keyword, whatever object it belongs to, so programs can't use these names
 * for their own things either. A syntax error becomes a fault of its own, and the remaining
 * programs are still checked.
 */
const CHECK = `
import ast, json, sys
asked = json.load(sys.stdin)
def newer(program):
    for node in ast.walk(ast.parse(program, feature_version=(3, 6))):
        if isinstance(node, ast.Import):
            yield from (it.name for it in node.names if it.name in asked["modules"])
        if isinstance(node, ast.ImportFrom) and node.module in asked["modules"]:
            yield node.module
        word = getattr(node, "attr", None) or (isinstance(node, ast.keyword) and node.arg)
        if word in asked["words"]:
            yield word
def faults(program):
    try:
        return list(newer(program))
    except SyntaxError as error:
        return ["%s: %s" % (error, error.text)]
print(json.dumps([fault for program in asked["programs"] for fault in faults(program)]))
`;

interface Quasi {
  value: { raw: string; cooked: string };
}

/** Every piece of a program in a source file. What is put into it is an X, which fits where a line or a value does. */
function programsIn(file: string): string[] {
  const found: string[] = [];
  // Joined this way, `answer(${value})` becomes "answer(X)".
  const pieces = (quasis: Quasi[], form: 'raw' | 'cooked') => found.push(quasis.map((it) => it.value[form]).join('X'));
  const tree = parseAst(readFileSync(file, 'utf8'), { lang: 'ts' }, file);
  // Serves as a walk over the tree; the resulting string is dropped. A plain template is returned,
  // so templates nested in it are visited too. A tagged one gives undefined, which ends the walk
  // there: its inner template would otherwise be added a second time in cooked form.
  JSON.stringify(tree, (_key, node) => {
    if (node?.type === 'TemplateLiteral') pieces(node.quasis, 'cooked');
    if (node?.type !== 'TaggedTemplateExpression') return node;
    return void pieces(node.quasi.quasis, 'raw');
  });
  // Programs are told by a line break at the start or right after the inserted heads, as in
  // "X\nfound = []". SQL that starts on a new line is dropped for its SELECT, and one-line
  // templates have no such break.
  return found.filter((text) => /^X*\n(?!\s*SELECT)/.test(text));
}

test('all that is sent to hosts runs on Python 3.6', () => {
  const main = join(import.meta.dirname, '../..');
  const files = globSync(['remote/ssh/**/*.ts', 'engine-patch/program.ts'], { cwd: main, exclude: ['**/*.test.ts'] });
  const programs = files.flatMap((file) => programsIn(join(main, file)));
  const input = JSON.stringify({ programs, words: NEWER_WORDS, modules: NEWER_MODULES });
  const faults: string[] = JSON.parse(execFileSync('/usr/bin/python3', ['-c', CHECK], { input, encoding: 'utf8' }));
  // Without this, a pattern that finds no files or programs would pass with no faults.
  expect(programs.length).toBeGreaterThan(30);
  expect(faults).toEqual([]);
});
