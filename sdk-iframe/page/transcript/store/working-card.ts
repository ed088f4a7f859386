// Derives the state of a run's working card from the agent's tool calls.
import { type TextKey, t } from '../../texts/catalog.ts';
import type { ToolUse } from './messages.ts';

interface Step {
  label: string;
  state: 'done' | 'active' | 'pending';
}

interface Stage {
  title: string;
  summary: string;
  steps: Step[];
  isDelivered: boolean;
}

export const WORKING_STEPS: TextKey[] = [
  'cards.stepRequirement',
  'cards.stepDesign',
  'cards.stepBuild',
  'cards.stepTest',
  'cards.stepInstall',
];

export function workingSteps(index: number, isStepDone: boolean): Step[] {
  const current = isStepDone ? 'done' : 'active';
  return WORKING_STEPS.map((key, at) => ({
    label: t(key),
    state: at === index ? current : at < index ? 'done' : 'pending',
  }));
}

const installs =
  /放到右侧预览|\bkivostrell.*\b(install|update)\b|\b(install|update)\b.*\bkivostrell(_cli)?\b/i;
const checks = /确认应用能正常打开|测试|自检|检查|\bvalidate\b/i;
const builds = /让应用准备好预览|绘制应用界面|完善应用体验|\bbuild\b|write|edit/i;

export function inferStageFromTool(tool: ToolUse): Stage | undefined {
  const text = `${tool.title}\n${tool.input.command ?? ''}`;
  const succeeded = tool.status === 'success';
  const stage = (
    name: 'installing' | 'installed' | 'checking' | 'checked' | 'writing',
    steps: Step[],
  ): Stage => ({
    title: t(`cards.${name}`),
    summary: t(`cards.${name}Summary`),
    steps,
    isDelivered: name === 'installed',
  });
  if (installs.test(text)) {
    return stage(succeeded ? 'installed' : 'installing', workingSteps(4, succeeded));
  }
  if (checks.test(text)) {
    return stage(succeeded ? 'checked' : 'checking', workingSteps(3, succeeded));
  }
  return builds.test(text) ? stage('writing', workingSteps(2, false)) : undefined;
}
