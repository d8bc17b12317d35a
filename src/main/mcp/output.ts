/** What the engine's `mcp` commands print: columns, two or more blanks apart. */
import type { McpCatalogEntry, McpTool } from '../../shared/engine/mcp.ts';

/**
 * `a  installed  One  two` becomes `a`, `installed`, `One`, `two`; an empty line becomes one empty
 * cell.
 */
const rowsOf = (output: string) => output.split('\n').map((line) => line.trim().split(/\s{2,}/));
/**
 * The dashes may be none at all, so an empty name counts as a heading too and blank lines drop
 * out.
 */
const isHeading = (name: string) => /^(Name|-*)$/.test(name) || name.toLowerCase() === 'install:';

export function parseCatalogOutput(output: string): McpCatalogEntry[] {
  return rowsOf(output).flatMap(([name = '', status = '', ...description]) => {
    // Fewer than three columns is a sentence, not a row.
    if (description.length === 0 || isHeading(name)) return [];
    // `not installed` contains `installed`, so the second pattern has to rule it out, as it does
    // `uninstalled`.
    const installed = /installed|configured|enabled/i.test(status) && !/\b(not |un)/i.test(status);
    return {
      name,
      description: description.join(' '),
      source: 'ostrel-agent',
      transport: 'unknown' as const,
      authType: '',
      requiredEnv: [],
      needsInstall: !installed,
      installed,
      enabled: installed,
    };
  });
}

/** A tool a line; sentences around them are no tools. */
export function parseTestOutput(output: string): McpTool[] {
  // A sentence with single blanks stays one cell, and its blanks fail the name pattern; `count
  // Counts` gives the tool `count`.
  return rowsOf(output).flatMap(([name = '', ...description]) =>
    /^[\w./-]+$/.test(name) && !isHeading(name) ? { name, description: description.join(' ') } : [],
  );
}
