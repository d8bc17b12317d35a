/*
 * Turns an engine's report about suspicious tool output into a warning on the row of the call that
 * produced it. A payload is first narrowed to a call id and its findings, or to nothing when no
 * warning is due; the second step copies the findings onto the matching rows.
 */
import { listOf } from '../../../../shared/record.ts';
import { type Payload, readText, trimmedText } from '../payloads/text.ts';
import type { Rows } from '../transcript.ts';

/** A tool's output looks as if it tried to give the agent orders. */
interface ToolOutputRisk {
  callId: string;
  findings: readonly string[];
}

const KNOWN_FIELDS = ['tool_id', 'name', 'risk', 'findings', 'redacted'];
const WEB_TOOL = /^(?:web_search|web_extract|(?:browser|mcp)_\S+)$/;
const FORMATTING_FINDING = /^invisible_unicode_U\+(?:200B|200C|200D|FEFF)$/;

export function parseToolOutputRisk(payload: Payload): ToolOutputRisk | undefined {
  const callId = trimmedText(payload, 'tool_id');
  const high = typeof payload.risk === 'string' && payload.risk.toLowerCase() === 'high';
  if (!high || callId === '' || isFormattingOnlyReport(payload)) return undefined;
  const findings = listOf(payload.findings).map(readText);
  return { callId, findings: findings.filter((finding) => finding.trim() !== '') };
}

/** Web pages are full of zero-width characters: those alone are no reason for a warning. */
function isFormattingOnlyReport({ risk, redacted, name, findings, ...rest }: Payload): boolean {
  // Each condition must hold for the report to be dropped. One finding of another kind, an
  // unfamiliar field or a missing `redacted` keeps the warning.
  return (
    risk === 'high' &&
    redacted === false &&
    typeof name === 'string' &&
    WEB_TOOL.test(name) &&
    Object.keys(rest).every((key) => KNOWN_FIELDS.includes(key)) &&
    Array.isArray(findings) &&
    findings.length > 0 &&
    findings.every((finding) => typeof finding === 'string' && FORMATTING_FINDING.test(finding))
  );
}

export function markToolCallRisk(rows: Rows, { callId, findings }: ToolOutputRisk): Rows {
  // Without a matching call the same array goes back, so callers can tell by identity that nothing
  // changed.
  if (!rows.some((row) => row.kind === 'tool_call' && row.callId === callId)) return rows;
  return rows.map((row) =>
    row.kind === 'tool_call' && row.callId === callId ? { ...row, injectionFindings: findings } : row,
  );
}
