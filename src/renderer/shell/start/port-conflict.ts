/** Explains why a workspace could not be switched while another program holds its port; nothing for other errors. */
export function accountPortConflictHint(locale: string, error: unknown, port: unknown): string | undefined {
  if (error !== 'switch-port-conflict') return undefined;
  const known = Number.isInteger(port) && Number(port) >= 1 && Number(port) <= 65535;
  return locale === 'en'
    ? `A local port${known ? ` (${port})` : ''} is occupied by another program, so the workspace cannot be switched safely. Resolve the port conflicts, then recheck. Your original data and sign-in credentials are retained.`
    : `检测到本机端口${known ? ` ${port} ` : ''}被其他程序占用，暂时无法安全切换。请先处理端口占用，再重新检查；原数据和登录凭据已保留。`;
}
