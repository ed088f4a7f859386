// A download, PDF save or upload may wait for the user, so it runs on after its tool call has been
// answered. It reports through events, and the last of them is its one outcome.
import { randomUUID } from 'node:crypto';
import type { BrowserTaskEvent } from '@kivostrell/agent-sdk/host';
import { messageOf } from '../../../contracts/message-of.ts';
import { getBrowserWebBridgeTab } from '../../browser-host/tab-commands.ts';
import { getDesktop } from '../../core/desktop.ts';
import { emitAppEvent } from '../../engine-bridge/engine-bridge.ts';
import { errorCodeOf, type Tab } from '../tab-access.ts';
import { CONTRACT_VERSIONS, type ToolCall } from '../tools/product-tool.ts';

/** A task that is older no longer counts against its limit, and its repeat key is forgotten. */
const MAX_AGE_MS = 30 * 60_000;

const AWAITS_USER = { initialStatus: 'awaiting_user_confirm', confirmReason: 'USER_PICK' };

const KINDS = {
  browser_download: {
    logName: 'download',
    labels: { displayName: 'Download', title: '下载文件' },
    protocolVersion: '3A',
    maxTasks: 5,
    start: { initialStatus: 'running' },
    tooMany: 'too many active browser downloads',
    accepted: 'Download task accepted',
    completed: 'Download completed',
    otherFailure: 'DOWNLOAD_FAILED',
  },
  browser_save_pdf: {
    logName: 'pdf',
    labels: { displayName: 'Save PDF', title: '保存 PDF' },
    protocolVersion: '3A',
    maxTasks: 2,
    start: AWAITS_USER,
    tooMany: 'too many active PDF save tasks',
    accepted: 'PDF save task accepted',
    completed: 'PDF saved',
    otherFailure: 'PDF_PRINT_FAILED',
  },
  browser_upload: {
    logName: 'upload',
    labels: { displayName: 'Upload', title: '上传文件' },
    protocolVersion: '3B',
    maxTasks: 2,
    start: AWAITS_USER,
    tooMany: 'too many active browser upload tasks',
    accepted: 'Upload task accepted',
    completed: 'Files selected for upload',
    otherFailure: 'CDP_COMMAND_FAILED',
  },
} as const;

type BrowserAsyncTaskToolName = keyof typeof KINDS;

interface TaskStart {
  toolName: BrowserAsyncTaskToolName;
  call: ToolCall;
  tab: Tab;
  /** For the first event. */
  facts?: object;
  /** A second call with the same key gets the first one's answer, and starts nothing. */
  repeatKey?: string;
}

const recentTasks = new Set<ArtifactTask>();

/** `run` resolves with the facts of the outcome, or throws an error that starts with its code. */
export function startTask(start: TaskStart, run: (task: ArtifactTask) => Promise<object>): object {
  const { toolName, call, tab, facts, repeatKey } = start;
  const kind = KINDS[toolName];
  for (const task of recentTasks) {
    if (Date.now() - task.createdAt > MAX_AGE_MS) recentTasks.delete(task);
  }
  const key = repeatKey && JSON.stringify([call.sessionId, tab.tabHandle, repeatKey]);
  const others = [...recentTasks].filter((task) => task.toolName === toolName);
  const earlier = key && others.find((task) => task.key === key);
  if (earlier) return earlier.acceptance;
  if (others.filter((task) => !task.hasEnded).length >= kind.maxTasks) {
    throw new Error(`CONCURRENCY_LIMITED: ${kind.tooMany}`);
  }

  const task = new ArtifactTask(start, key);
  recentTasks.add(task);
  task.report('running', kind.accepted, { tabHandle: tab.tabHandle, ...facts });
  run(task).then(
    (outcome) => task.report('completed', kind.completed, outcome),
    (error) => task.fail(messageOf(error)),
  );
  return task.acceptance;
}

export class ArtifactTask {
  readonly id = randomUUID();
  readonly createdAt = Date.now();
  readonly toolName: BrowserAsyncTaskToolName;
  readonly tab: Tab;
  readonly key: string | undefined;
  hasEnded = false;
  readonly #call: ToolCall;

  constructor({ toolName, call, tab }: TaskStart, key: string | undefined) {
    this.toolName = toolName;
    this.tab = tab;
    this.key = key;
    this.#call = call;
  }

  get acceptance(): object {
    const { protocolVersion, start } = KINDS[this.toolName];
    const versions = { contractVersion: CONTRACT_VERSIONS[protocolVersion], protocolVersion };
    const ids = { taskId: this.id, auditId: this.id };
    return { ...versions, tool: this.toolName, accepted: true, ...ids, ...start };
  }

  get run() {
    return this.#call.browserRun;
  }

  /** The window that shows the tab, as the parent of dialogs. */
  get window() {
    return getDesktop().windows.find(({ views }) =>
      views.some(({ page }) => page === this.tab.page),
    );
  }

  /** Only for the first step: the signal also fires when the run ends, which a task outlives. */
  throwIfAborted(message: string): void {
    if (this.#call.signal.aborted) throw new Error(`TOOL_ABORTED: ${message}`);
  }

  /** A dialog may have been open for long. `stage` completes the message, as in "PDF print". */
  assertTabUnchanged(stage: string): void {
    const tab = getBrowserWebBridgeTab(this.tab.appId, this.tab.tabHandle);
    const mismatch = (what: string) =>
      new Error(`BACKEND_MISMATCH: target tab ${what} before ${stage}`);
    if (!tab) throw new Error(`TAB_CLOSED: target tab closed before ${stage}`);
    if (tab.tabGeneration !== this.tab.tabGeneration) throw mismatch('binding changed');
    if (!tab.isActive) throw mismatch('is no longer the active visible tab');
    if (originForUrl(tab.url) !== originForUrl(this.tab.url)) throw mismatch('origin changed');
  }

  fail(text: string): void {
    const { otherFailure, logName } = KINDS[this.toolName];
    const errorCode = errorCodeOf(text, otherFailure);
    // The user reads this in the chat, so it goes without the code.
    const detail = text.replace(`${errorCode}: `, '');
    const isCancelled = errorCode === 'USER_CANCELLED' || errorCode === 'TOOL_ABORTED';
    const facts = { code: errorCode, detail };
    this.log(`${logName} failed`, facts, isCancelled ? 'info' : 'error');
    this.report(isCancelled ? 'cancelled' : 'failed', detail, { errorCode, message: text });
  }

  log(message: string, facts: object = {}, level: 'info' | 'error' = 'info'): void {
    const { id: taskId, toolName, tab } = this;
    const line = { message, taskId, toolName, tabHandle: tab.tabHandle, ...facts };
    console[level]('[browser-webbridge:artifact]', JSON.stringify(line));
  }

  report(status: BrowserTaskEvent['status'], detail: string, facts: object): void {
    if (this.hasEnded) return;
    const { id: taskId, toolName } = this;
    const { appId, sessionId, runId, emitBrowserTaskEvent } = this.#call;
    const { labels, protocolVersion } = KINDS[toolName];
    const terminal = status !== 'running' && status !== 'progress';
    this.hasEnded = terminal;
    const error = terminal && status !== 'completed' ? status === 'failed' : undefined;
    const event = { taskId, auditId: taskId, toolName, status, terminal, detail, error };
    const data = {
      ...event,
      ...labels,
      capabilityVersion: CONTRACT_VERSIONS[protocolVersion],
      protocolVersion,
      eventType: 'browser_task_event',
      ...(toolName !== 'browser_upload' && {
        localUri: `kivostrell-local://${sessionId}:${taskId}`,
      }),
      ...facts,
    };
    const line = { sessionId, runId, taskId, auditId: taskId, toolName, status, terminal, error };
    if (status !== 'progress') console.info('[browser-webbridge:task-event]', JSON.stringify(line));
    emitBrowserTaskEvent({ ...event, data });
    // The agent learns the outcome at the start of its next run.
    if (terminal) emitAppEvent({ appId, taskId, toolName, status, ...facts });
  }
}

export const originForUrl = (url: string) => URL.parse(url)?.origin;
