export {
  chatRoute,
  effectiveOverrideBaseUrl,
  effectiveSessionApiMode,
  isNamedRoute,
} from './chat-route.ts';
export { useModelConfig } from './use-model-config.ts';
export { useSessionRoute } from './use-session-route.ts';
