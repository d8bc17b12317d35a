import type { Box, Report } from './record.ts';

/** Rows are whole day totals: a later one replaces the earlier, and a report that comes again changes nothing. */
export function usageTotals(box: Box): { inputTokens: number; outputTokens: number } {
  const days = new Map<string, Report['usage'][number]>();
  const seen = new Set<string>();
  for (const { reportId, ledgerId, usage } of box.accepted) {
    if (!seen.has(reportId)) for (const row of usage) days.set(`${ledgerId} ${row.date} ${row.modelName}`, row);
    seen.add(reportId);
  }
  const total = (field: 'inputTokens' | 'outputTokens') => days.values().reduce((sum, row) => sum + row[field], 0);
  return { inputTokens: total('inputTokens'), outputTokens: total('outputTokens') };
}

export function takeReport(box: Box, report: Report): object {
  const answer = { accepted: true, ...box.device };
  if (report.boxSerialNumber !== box.serial) return { ...answer, ignored: [{ part: 'report', code: 'other-box' }] };
  const { ignoreRow } = box.switches;
  box.accepted.push({ ...report, usage: report.usage.filter((_, index) => index !== ignoreRow) });
  console.error('usage', JSON.stringify(usageTotals(box)));
  return { ...answer, ignored: ignoreRow === undefined ? [] : [{ part: `usage[${ignoreRow}]`, code: 'part-invalid' }] };
}
