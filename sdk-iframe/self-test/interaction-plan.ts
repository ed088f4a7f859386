// Chooses what the self-test types and clicks. It runs on the user's real data.
import type { InteractionStep } from '../../contracts/cli-bridge/runtime.ts';
import { isUsableControl } from './control-blockers.ts';
import type { VisualProbeControl } from './visual-probe.ts';

const PLACEHOLDER_URL = 'https://example.com/kivostrell-self-test';
const PLACEHOLDER_TEXT = 'KivoStrell self-test';

const urlWords = /url|uri|link|链接|网址|地址/i;
const actionWords =
  /解析|获取|抓取|提取|载入|加载|下载|裁剪|保存|处理|生成|转换|上传|发送|运行|执行|开始|导出|提交|parse|get|fetch|resolve|extract|load|trim|clip|save|process|generate|convert|send|run|execute|start|export|submit/i;
const followUpWords =
  '下载|裁剪|剪辑|保存|导出|处理|开始|download|trim|clip|save|export|process|start';
/** A control that says one of these is never clicked. */
const forbiddenWords = /删除|支付|登录|\b(?:delete|pay|log ?in)\b/i;
const followUpPattern = `^(?![^]*(?:${forbiddenWords.source}))[^]*(?:${followUpWords})`;

const readBody: InteractionStep = { type: 'readText', selector: 'body' };

/** Reads the page, fills the main field, starts the main action, and follows the app while it works. */
export function buildFunctionalSteps(
  controls: VisualProbeControl[],
  realInput: string,
  waitMs: number,
): InteractionStep[] {
  const usable = findReachable(controls);
  const fields = usable.filter(isTextField);
  const field = fields.find(asksForUrl) ?? fields[0];
  // The text would replace what the user keeps in the field, and many apps save as one types.
  const mayType =
    field && (!field.valueLength || (field.tag === 'input' && asksForUrl(field) && realInput));
  const clickable = usable.filter(isSafeToClick);
  const buttons = clickable.filter(isButton);
  const action = buttons.find(isHighImpactAction) ?? buttons[0] ?? clickable[0];

  const observe: InteractionStep[] = [{ type: 'wait', ms: waitMs }, readBody];
  const followUp: InteractionStep = {
    type: 'clickText',
    textMatches: followUpPattern,
    optional: true,
  };
  return [
    readBody,
    ...(mayType ? typeInto(field, realInput) : []),
    ...click(action),
    ...repeat(6, observe),
    ...repeat(3, [followUp, ...observe]),
    { type: 'snapshot' },
  ];
}

/** Types into one field, which the desktop restores. Only a page without a field gets a click. */
export function buildNonMutatingSteps(controls: VisualProbeControl[]): InteractionStep[] {
  const usable = findReachable(controls);
  const field = usable.find(isTextField);
  const clickable = usable.filter(isSafeToClick);
  const first: InteractionStep[] = field
    ? [...typeInto(field, ''), { type: 'readValue', selector: field.selector }]
    : click(clickable.find(isButton) ?? clickable[0]);
  return [...first, { type: 'wait', ms: 250 }, readBody, { type: 'snapshot' }];
}

export const typesPlaceholder = (steps: InteractionStep[]) =>
  steps.some(
    (step) => step.type === 'input' && [PLACEHOLDER_TEXT, PLACEHOLDER_URL].includes(`${step.text}`),
  );

/** The first web address in the user's goal, or an empty string. */
export function extractExampleInput(goal: string): string {
  return /https?:\/\/[^\s"'，。、)）】\]]+/i.exec(goal)?.[0] ?? '';
}

function typeInto(field: VisualProbeControl, realInput: string): InteractionStep[] {
  const text = asksForUrl(field) ? realInput || PLACEHOLDER_URL : PLACEHOLDER_TEXT;
  return [...click(field), { type: 'input', selector: field.selector, text }];
}

/** A start screen or a dialog covers the controls behind it by design, if it has one of its own. */
function findReachable(controls: VisualProbeControl[]): VisualProbeControl[] {
  const usable = controls.filter(isUsableControl);
  const uncovered = usable.filter(({ topElement }) => topElement?.self !== false);
  return uncovered.length > 0 ? uncovered : usable;
}

function isTextField({ tag, type }: VisualProbeControl): boolean {
  const takesNoText =
    /^(?:button|submit|reset|checkbox|radio|file|hidden|range|color|image|date|time|month|week|datetime-local)$/i;
  return tag === 'textarea' || (tag === 'input' && !takesNoText.test(type ?? ''));
}

/** File and colour inputs and selects would open a picker in front of the user. */
function isSafeToClick(control: VisualProbeControl): boolean {
  const opensPicker = control.tag === 'select' || /^(?:file|color)$/i.test(control.type ?? '');
  // Splits ids such as `deleteAll` and `btn_delete` into words.
  const words = controlText(control).replace(/_|(?<=[a-z])(?=[A-Z])/g, ' ');
  return !opensPicker && !forbiddenWords.test(words);
}

function controlText(control: VisualProbeControl): string {
  const { text, value, placeholder, ariaLabel, title, selector, type } = control;
  return [text, value, placeholder, ariaLabel, title, selector, type].filter(Boolean).join(' ');
}

const isButton = ({ tag, type }: VisualProbeControl) =>
  tag === 'button' || /button|submit/i.test(type ?? '');
const asksForUrl = (control: VisualProbeControl) => urlWords.test(controlText(control));
const isHighImpactAction = (control: VisualProbeControl) => actionWords.test(controlText(control));
const click = (control: VisualProbeControl | undefined): InteractionStep[] =>
  control ? [{ type: 'click', selector: control.selector }] : [];
const repeat = (times: number, steps: InteractionStep[]) =>
  Array.from({ length: times }, () => steps).flat();
