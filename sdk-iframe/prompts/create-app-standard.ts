// The prompts of a run in which the server talks to the agent itself. Equal options give equal text.
import {
  isContinuationOnlyPrompt,
  stripUserChoiceWaitWrapper,
} from '../../contracts/authoring/request-text.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { createTranslator, defineTexts, type Locale } from '../../contracts/texts/translator.ts';
import * as blocks from './prompt-blocks.ts';
import {
  formatDebugEvidenceBlock,
  formatStateCapsule,
  formatTranscriptContext,
  referenceDiscoveryBlock,
  toIndentedJson,
  userChoiceWaitBlock,
} from './prompt-sections.ts';
import {
  CLI_PREFIX,
  directorWorkflowBlock,
  finalRepairWorkflowBlock,
  followUpWorkflowBlock,
  type WorkflowTarget,
} from './workflow-blocks.ts';

export interface PromptOptions {
  /** The language that the agent speaks with the user. */
  locale?: Locale;
  appId?: string;
  runId?: string;
  prompt?: string;
  /** Wins over `installedAppReference`, of which only the presence matters. */
  existingAppOverride?: boolean;
  installedAppReference?: object | null;
  localReferences?: readonly { path: string }[];
  transcriptContext?: readonly { role: string; text: string }[];
  sandboxStateCapsule?: string;
  debugEvidence?: unknown;
}

export interface RepairPromptOptions extends PromptOptions {
  missingGates?: readonly string[];
  failureKind?: string;
  failureFingerprint?: string;
  failureEvents?: readonly object[];
  lastError?: unknown;
  finalRuntimeEvidenceRepair?: boolean;
  /** What only the app's author can judge. */
  question?: string;
}

const versionLine = `Prompt version: ${blocks.CREATE_APP_STANDARD_VERSION}`;
const languageNames = { en: 'English', zh: 'Simplified Chinese' };

const texts = defineTexts({
  keepWorking: {
    en: 'Keep working in this turn until the files are really changed. Do not stop at a plan.',
    zh: '本轮必须持续工作，直到真正改完文件；不能只给出计划就停下。',
  },
  noDelivery: {
    en: 'Do not run kivoapp deliver, dry-run, install or update. End the turn after the last edit: the host installs and tests the app, and marks it as ready.',
    zh: '不要运行 kivoapp deliver、dry-run、install 或 update。改完文件就结束本轮，宿主会安装、自测并把应用置为就绪。',
  },
  choiceOnly: {
    en: `In this turn the user wants to see a few options and choose, not to create, change or install anything.
Output exactly one card:ask code block that can be rendered, then stop and wait for the choice.
Call no tools at all, neither Read nor Write nor Bash, change no files, and do not deliver.
Write no description such as “(card:ask shown...)”, and do not pretend that the user has chosen: the system adds no options for you.
The JSON of card:ask holds title, rationale, mode and options, with at most 3 options.`,
    zh: `这一轮用户想先看几个选项再自己选，不是创建、修改或安装。
只输出一个可渲染的 card:ask 代码块，然后停止，等待用户选择。
不要调用任何工具（Read、Write、Bash 都不行），不要修改文件，不要 deliver。
不要写“(card:ask shown...)”之类的描述，也不要假装用户已经选了：系统不会替你补选项。
card:ask 的 JSON 包含 title、rationale、mode 和 options，options 最多 3 个。`,
  },
  ownWords: { en: 'The user’s own words: {text}', zh: '用户原话：{text}' },
  simulateClicks: {
    en: 'Test the changed and the central controls with simulated clicks of Debug v3. Static checks alone are not enough.',
    zh: '必须使用 Debug v3 模拟点击测试修改过或关键的交互控件；不要只依赖静态检查。',
  },
  continues: {
    en: 'The user only asks to continue or to try again. These words are no request for an app, and no name for one. Take up the original request above and complete it.',
    zh: '用户这次只是在要求继续/重试，这个词本身不是应用需求，也不能当作应用名。请恢复上文原始需求并完成它。',
  },
  sameSession: {
    en: 'This message continues the same session of editing a KivoStrell app. It is no new conversation.',
    zh: '这条消息延续同一个 KivoStrell 应用编辑会话，不是一次新的对话。',
  },
  autoRepair: {
    en: 'This is an automatic repair within the same session. It is no new request, so do not wait for the user.',
    zh: '这是同一个创建/编辑会话的自动修复续跑，不是新的请求，不要等待用户。',
  },
});
const translatorFor = ({ locale = 'zh' }: PromptOptions) =>
  createTranslator({ prompt: texts }, () => locale);
const contractBlocks = [
  blocks.CREATE_APP_SELF_TEST_BLOCK,
  blocks.RESPONSIVE_ACCEPTANCE_BLOCK,
  blocks.PLATFORM_API_CONTRACT_BLOCK,
  blocks.MANAGED_TOOL_CONTRACT_BLOCK,
  blocks.LIBRARY_DEPENDENCY_CONTRACT_BLOCK,
];

export function buildClientCreatePrompt(options: PromptOptions): string {
  const { prompt = '' } = options;
  const t = translatorFor(options);
  const target = targetOf(options);
  const discovery = referenceDiscoveryBlock(prompt, options.localReferences);
  const modeLines = target.isExistingApp
    ? ['- This is an update to an existing installed app, not a new app.']
    : [
        '- This is a new app creation request.',
        `- The Desktop target app id is ${target.appId}. It is authoritative.`,
      ];
  return [
    versionLine,
    'You are the coding agent inside KivoStrell Desktop, and you control its command-line tool, kivoapp.',
    languageLineOf(options),
    '',
    'NON-NEGOTIABLE DELIVERY GATE:',
    t('prompt.keepWorking'),
    t('prompt.noDelivery'),
    ...userChoiceWaitBlock(prompt, options.locale),
    ...['', cardProtocolOf(options), ''],
    ...discovery,
    ...directorWorkflowBlock(target, discovery.length > 0),
    ...spaced(blocks.appAuthoringConstraintsBlock(target.appId), ...contractBlocks),
    ...spaced(blocks.DESIGN_MD_BLOCK, blocks.CHAT_EMBEDDING_RULE),
    '',
    'Authority model:',
    '- The standard contract is authoring-shared/create-app-standard of @kivostrell/kivo-engine, as quoted above.',
    '- The create engine prepares the workspace. After your edits the host owns the validation, pack, install, probe and repair gates.',
    '- Follow no unrelated repository contributor workflows, and do not crawl for further rules.',
    ...formatStateCapsule(options.sandboxStateCapsule),
    '',
    'SDK wrapper requirements:',
    `- Work inside the current directory, for the target app id ${target.appId}.`,
    `- Run kivoapp only as ${CLI_PREFIX}, never through a bare script runtime.`,
    '- Never fake a completed delivery. Unless evidence shows that the host has delivered, stop after the edits with a short hand-off.',
    ...modeLines,
    ...['', 'User request:', prompt],
  ].join('\n');
}

export function buildClientChoicePrompt(options: PromptOptions): string {
  const { appId, runId, isExistingApp } = targetOf(options);
  const t = translatorFor(options);
  return [
    'CHOICE CARD ONLY - HARD CONTRACT:',
    t('prompt.choiceOnly'),
    `Target app id remains ${appId}.`,
    `Context: this is an ${isExistingApp ? 'existing app edit' : 'app creation'} session.`,
    runId && `Run id: ${runId}.`,
    ...formatTranscriptContext(options.transcriptContext),
    ...((options.locale ?? 'zh') === 'zh' ? [] : [languageLineOf(options)]),
    t('prompt.ownWords', { text: stripUserChoiceWaitWrapper(options.prompt ?? '') }),
  ]
    .filter(Boolean)
    .join('\n');
}

export function buildClientFollowUpPrompt(options: PromptOptions): string {
  const { prompt = '' } = options;
  const t = translatorFor(options);
  const target = targetOf(options);
  const evidenceHeading = [
    'Initial Debug v3 evidence (debug.check/debug.inspect):',
    t('prompt.simulateClicks'),
  ];
  const request = isContinuationOnlyPrompt(prompt)
    ? t('prompt.continues')
    : `User follow-up:\n${prompt}`;
  return [
    t('prompt.sameSession'),
    languageLineOf(options),
    `Target app id remains ${target.appId}.`,
    ...(target.runId ? [`Run id: ${target.runId}.`] : []),
    '',
    ...referenceDiscoveryBlock(prompt, options.localReferences),
    ...followUpWorkflowBlock(target),
    ...formatTranscriptContext(options.transcriptContext),
    ...formatDebugEvidenceBlock(evidenceHeading, options.debugEvidence),
    ...spaced(request),
  ].join('\n');
}

export function buildClientRepairPrompt(options: RepairPromptOptions): string {
  const target = targetOf(options);
  const isFinal = options.finalRuntimeEvidenceRepair;
  const evidenceHeading = ['Debug v3 evidence (debug.inspect / debug.check):'];
  const phaseRules = isFinal
    ? [
        '- Fix only the runtime evidence blocker in the root app files, then stop. The host owns the redeploy and the final evidence.',
        '- Do not rerun deliver, dry-run, install or update, and do not change .kivostrell-workspace.json in this phase.',
      ]
    : [
        '- Fix critical problems and errors first, and stop after the final file edit. The host delivers again by itself.',
      ];
  return [
    versionLine,
    translatorFor(options)('prompt.autoRepair'),
    languageLineOf(options),
    ...['', cardProtocolOf(options), ''],
    ...(isFinal ? finalRepairWorkflowBlock(target) : directorWorkflowBlock(target)),
    ...spaced(blocks.appAuthoringConstraintsBlock(target.appId)),
    ...spaced(...(isFinal ? [blocks.FINAL_RUNTIME_REPAIR_SAFETY_BLOCK] : []), ...contractBlocks),
    ...formatRepairState(options),
    ...formatDebugEvidenceBlock(evidenceHeading, options.debugEvidence),
    ...formatStateCapsule(options.sandboxStateCapsule),
    '',
    'Repair rules:',
    ...phaseRules,
    '- Warnings do not trigger repair by themselves once hard gates pass.',
    '- Keep the same target app id and prepared workspace. Run prepare again only if the workspace lock is missing.',
    '- Never fake card:done unless evidence shows that the host has delivered.',
    ...(options.question ? ['', options.question] : []),
  ].join('\n');
}

function formatRepairState(options: RepairPromptOptions): string[] {
  const { failureKind, failureFingerprint, missingGates, lastError, failureEvents = [] } = options;
  const error = lastError ? messageOf(lastError).slice(0, 2000) : '';
  return [
    '',
    'Repair state:',
    `- Failure kind: ${failureKind || 'unknown'}`,
    `- Failure fingerprint: ${failureFingerprint || 'unavailable'}`,
    `- Missing delivery gates: ${missingGates?.join(', ') || 'unknown'}`,
    `- Last error: ${error || 'unavailable; inspect latest CLI/event output.'}`,
    '- Recent structured failures:',
    toIndentedJson(failureEvents.slice(-6)).slice(0, 5000),
  ];
}

function targetOf(options: PromptOptions): WorkflowTarget {
  const { appId = 'app', runId, existingAppOverride, installedAppReference, locale } = options;
  const isExistingApp = existingAppOverride ?? Boolean(installedAppReference);
  return { appId, runId, isExistingApp, locale };
}

const cardProtocolOf = ({ locale = 'zh' }: PromptOptions) =>
  blocks.cardProtocolBlock(languageNames[locale]);

const languageLineOf = ({ locale = 'zh' }: PromptOptions) =>
  `All user-visible assistant text MUST be written in ${languageNames[locale]}.`;

/** Puts a blank line before each text. */
const spaced = (...texts: string[]) => texts.flatMap((text) => ['', text]);
