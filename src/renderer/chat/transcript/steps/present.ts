/*
 * Turns a tool step into the action, object, icon, state and reason that the transcript draws, and
 * condenses several such views into one line. presentTool answers from a cache held by call object
 * and builds a view only when the result or the translator has changed. The label functions read
 * finished views, so they never look at the raw call or result.
 */
import type { Values } from '../../../../shared/i18n/index.ts';
import type { IconName } from '../../../ui/index.ts';
import { toolAction } from './action.ts';
import { safeText } from './safe-text.ts';
import { toolTarget } from './target.ts';
import { type StepState, stepReason, stepState, type ToolStep } from './tool-step.ts';

type Translate = (key: string, values?: Values) => string;

/** A step in the user's words. */
interface ToolStepView {
  step: ToolStep;
  action: string;
  icon: IconName;
  object: string;
  state: StepState;
  reason: string;
}

/** By its call. A result is read for it, and each new step draws all those of its turn again. */
const presented = new WeakMap<ToolStep['call'], { view: ToolStepView; t: Translate }>();

export function presentTool(step: ToolStep, t: Translate): ToolStepView {
  const known = presented.get(step.call);
  // Both are compared by identity: another translator must give new words, and a result that
  // arrives later must replace the view made without it. A call changed in place would still get
  // its old view.
  if (known?.t === t && known.view.step.result === step.result) return known.view;
  const view = present(step, t);
  presented.set(step.call, { view, t });
  return view;
}

/** A tool that isn't known goes by its own name. */
function present(step: ToolStep, t: Translate): ToolStepView {
  const known = toolAction(step.call);
  const reason = stepReason(step);
  return {
    step,
    action: known ? t(`chat.execution.action.${known.key}`) : safeText(step.call.name) || t('chat.execution.result'),
    icon: known?.icon ?? 'wrench',
    object: toolTarget(step.call),
    state: stepState(step),
    reason: reason ? t(`chat.execution.${reason}`) : '',
  };
}

export const actionLabel = ({ action, object }: ToolStepView): string => (object ? `${action} ${object}` : action);

export const runningLabel = (view: ToolStepView, t: Translate): string =>
  t('chat.execution.currentAction', { action: actionLabel(view) });

/** Several steps in one line. */
export function groupSummary(views: readonly ToolStepView[], t: Translate): string {
  const [first, second] = views;
  if (!first) return t('chat.execution.result');
  if (!second) return actionLabel(first);
  const actions = [...new Set(views.map((view) => view.action))];
  const count = views.length;
  // Two calls are named in full; from three on, only the first two distinct actions appear, while
  // the count covers every call: read, patch and terminal give "Read file · Edit a file · 3
  // actions".
  if (actions.length > 1) {
    return count === 2
      ? views.map(actionLabel).join(' · ')
      : t('chat.execution.actionKinds', { actions: actions.slice(0, 2).join(' · '), count });
  }
  // Two equal or empty objects fall through to the count, as naming them would tell nothing more.
  return count === 2 && first.object && second.object && first.object !== second.object
    ? `${first.action} ${first.object}、${second.object}`
    : t('chat.execution.actionCalls', { action: first.action, count });
}
