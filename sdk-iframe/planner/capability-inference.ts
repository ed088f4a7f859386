// Infers the capabilities that an app needs from keywords in the request and the plan.
import {
  DEFAULT_EVIDENCE_CHECKS,
  type PlannerPayload,
  type PlanOp,
} from '../../contracts/authoring/plan.ts';
import { isRecord, ownValue } from '../../contracts/records.ts';
import { itemTexts } from '../plans/draft-plan.ts';

export interface PlanRequest {
  op: PlanOp;
  prompt: string;
}

type KeywordTable = Record<string, RegExp[]>;

export const NETWORK_CAPABILITY = 'host.network.fetch';
export const PROCESS_CAPABILITY = 'host.process.spawn';

const stateless = /stateless|无状态|不保存|无需保存|纯展示|只展示|介绍页|landing\s*page/i;

/** Flash cards for Python, or a list of CLI commands, run nothing themselves. */
const runs = (program: string) => {
  const english = String.raw`\b(?:call|execut|invok|launch|run|spawn|wrap)\w* (?:(?!(?:about|for|in|on) )[^\s.,;]+ ){0,2}`;
  const chinese = String.raw`(?:运行|执行|启动|调用)(?:[\w .-]|本机|本地|系统|外部|终端|后台){0,20}`;
  return new RegExp(`(?:${english}|${chinese})(?:${program})(?![a-z])`, 'i');
};

const pythonKeywords = [
  /pyodide|\bpython (?:backend|interpreter|playground|repl|runtime)\b/i,
  /python ?(?:代码|脚本)?(?:运行|执行|解释器)/i,
  runs('python'),
];

// Latin keywords are whole words: "click" must not earn an app the right to start programs.
// Nor must a "native language".
// Saving and reading files are absent: an app's own files need no capability.
const planKeywords: KeywordTable = {
  [NETWORK_CAPABILITY]: [/\b(?:host\.network|fetch|api|url|https?)\b|联网|下载|链接/i],
  [PROCESS_CAPABILITY]: [
    /\b(?:host\.process|ffmpeg|dlp|native (?:program|process|tool))\b/i,
    runs('cli|进程|命令'),
  ],
};

/** Narrower, because prose also talks about how the app is built. */
export const PROSE_KEYWORDS: KeywordTable = {
  [NETWORK_CAPABILITY]: [/\b(?:host\.network|fetch|api)\b|联网|下载/i],
  [PROCESS_CAPABILITY]: [
    /\b(?:host\.process|ffmpeg|yt-dlp|native (?:program|process|tool))\b/i,
    runs('进程|命令'),
  ],
};

const canonicalNames = {
  'host.network': NETWORK_CAPABILITY,
  'host.process': PROCESS_CAPABILITY,
  storage: 'storage',
};

const mentions = (text: string, keywords: RegExp[]) => keywords.some((words) => words.test(text));

export function inferPlannerCapabilityPlanFromText(text: string, keywords = planKeywords) {
  const named = Object.entries(keywords).flatMap(([name, words]) =>
    mentions(text, words) ? name : [],
  );
  return {
    manifestCapabilities: text.trim() && !stateless.test(text) ? ['storage', ...named] : named,
    sharedLibs: [],
    dependencies: [],
    python: { required: mentions(text, pythonKeywords) },
    // 后台 alone may also mean an admin page, or an app that is out of view.
    daemon: { required: /daemon|后台(?:进程|服务|程序)|常驻/i.test(text) },
    hostProcess: { required: named.includes(PROCESS_CAPABILITY) },
    evidenceChecks: [...DEFAULT_EVIDENCE_CHECKS],
  };
}

/** Adds what the keywords imply to the model's own capability plan. */
export function mergeInferredPlannerCapabilityPlan(
  candidate: PlannerPayload,
  { op, prompt }: PlanRequest,
): PlannerPayload {
  const declared = isRecord(candidate.capabilityPlan) ? candidate.capabilityPlan : {};
  const texts = [
    ...itemTexts([prompt, candidate.title, candidate.summary]),
    ...itemTexts(candidate.steps),
    ...itemTexts(candidate.risks),
    ...(op === 'edit' ? ['编辑现有应用，保留和更新已有运行数据时需要 storage。'] : []),
  ];
  const inferred = inferPlannerCapabilityPlanFromText(texts.join('\n'));
  const names = uniquePlannerStrings(
    [...itemTexts(declared.manifestCapabilities), ...inferred.manifestCapabilities].map(
      normalizePlannerManifestCapabilityName,
    ),
  );
  const need = (field: unknown, isInferred: boolean) => {
    const own = isRecord(field) ? field : {};
    return { ...own, required: Boolean(own.required) || isInferred };
  };
  const capabilityPlan = {
    ...declared,
    schemaVersion: declared.schemaVersion || 1,
    manifestCapabilities: names,
    sharedLibs: uniquePlannerStrings(declared.sharedLibs),
    dependencies: filterPlannerDependenciesForHostProcess(declared.dependencies, names),
    python: need(declared.python, inferred.python.required),
    daemon: need(declared.daemon, inferred.daemon.required),
    hostProcess: need(declared.hostProcess, names.includes(PROCESS_CAPABILITY)),
    evidenceChecks: uniquePlannerStrings([
      ...itemTexts(declared.evidenceChecks),
      ...DEFAULT_EVIDENCE_CHECKS,
    ]),
  };
  return { ...candidate, capabilityPlan };
}

function normalizePlannerManifestCapabilityName(name: string): string {
  return ownValue(canonicalNames, name.toLowerCase()) ?? name;
}

/** Ignores case, and keeps the first spelling. */
function uniquePlannerStrings(list: unknown): string[] {
  const texts = itemTexts(list);
  const keys = texts.map((text) => text.toLowerCase());
  return texts.filter((text, index) => keys.indexOf(text.toLowerCase()) === index);
}

/** An app that starts the native FFmpeg has no use for its WebAssembly build. */
function filterPlannerDependenciesForHostProcess(dependencies: unknown, capabilities: string[]) {
  const dropped = capabilities.includes(PROCESS_CAPABILITY)
    ? ['@ffmpeg/ffmpeg', '@ffmpeg/util']
    : [];
  return uniquePlannerStrings(dependencies).filter((name) => !dropped.includes(name));
}
