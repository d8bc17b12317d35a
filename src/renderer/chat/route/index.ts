export { isNamedRoute } from './chat-route.ts';
export { ModelPicker } from './picker/model-picker.tsx';
export { createSwitchBarrier } from './switch-barrier.ts';
export { useFastMode } from './thinking/settings.ts';
export { ThinkingControls } from './thinking/thinking-controls.tsx';
export { type ChatModel, useChatModel } from './use-chat-model.ts';
