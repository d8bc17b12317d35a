/** What support asks for: the engine's reports on itself, its logs, and what the page warned of. */

export { diagnosticsHandlers } from './handlers.ts';
export { forwardRendererChatTabsDiagnostic, forwardRendererSessionRouteDiagnostic } from './page-warnings.ts';
