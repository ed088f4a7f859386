// Runs the actions of a check one after another, and keeps their evidence under a debug run.
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  CheckAction,
  CheckActionResult,
  CheckOptions,
  CheckResult,
} from '../../../contracts/debug/check.ts';
import { classifyRefSize } from '../../../contracts/debug/refs.ts';
import { resolveSettleOptions } from '../../../contracts/debug/settle.ts';
import { messageOf } from '../../../contracts/message-of.ts';
import type { AppViewEntry } from '../../app-views/view-entry.ts';
import { clampInt, clampMs } from '../limits.ts';
import {
  type LivePage,
  PageTimeout,
  READ_TIMEOUT_MS,
  within,
  withLivePage,
} from '../page/live-page.ts';
import type { RefStore } from '../ref-store.ts';
import { getOrCreateRunStore, newRunId } from '../runs.ts';
import { jsonBytes } from '../utf8.ts';
import { assert } from './assert.ts';
import { Finding, toErrorAsDoc } from './finding.ts';
import { probe } from './probe.ts';
import { validate } from './validate.ts';

const DEFAULT_ACTIONS: CheckAction[] = [{ type: 'validate', mode: 'render' }];
const MAX_RETRIES = 5;
const UNRESPONSIVE_RULE = 'KIVO_PAGE_UNRESPONSIVE';

export function runCheck(entry: AppViewEntry, options: CheckOptions): Promise<CheckResult> {
  return withLivePage(entry, (live) => new CheckRunner(live, options).run());
}

class CheckRunner {
  readonly #live: LivePage;
  readonly #request: CheckOptions;
  readonly #runId: string;
  readonly #store: RefStore;
  readonly #results: CheckActionResult[] = [];

  constructor(live: LivePage, request: CheckOptions) {
    this.#live = live;
    this.#request = request;
    this.#runId = request.run_id ?? newRunId();
    this.#store = getOrCreateRunStore(this.#runId);
  }

  async run(): Promise<CheckResult> {
    const { actions, options } = this.#request;
    // A page that never settles, such as a clock, is still checked.
    await this.#live.settle(resolveSettleOptions(options?.settle)).catch(() => {});
    for (const action of actions?.length ? actions : DEFAULT_ACTIONS) {
      const result = await this.#runAction(action ?? {});
      this.#results.push(result);
      if (!result.ok && options?.stopOnError) break;
    }

    const failedAtStep = this.#results.findIndex(({ ok }) => !ok);
    const ok = failedAtStep < 0;
    const artifactsRef = await this.#collectArtifacts(ok);
    return {
      ok,
      run_id: this.#runId,
      action_seq_end: this.#results.length,
      ...(!ok && { failedAtStep }),
      results: this.#results,
      verdicts: this.#results.flatMap(({ error }) =>
        error
          ? [
              {
                ruleId: error.ruleId,
                severity: error.severity,
                evidence_refs: [this.#store.store(error, 'finding').ref.id],
              },
            ]
          : [],
      ),
      ...(artifactsRef && { artifacts_ref: artifactsRef }),
      ...(!ok && {
        inspect_hint: {
          recommended_scopes: ['errors', 'console', 'dom'],
          recommended_preset: 'triage',
        },
      }),
    };
  }

  async #runAction(action: CheckAction): Promise<CheckActionResult> {
    const { step_id, type } = action;
    const detail = action.type === 'validate' ? { mode: action.mode } : { kind: action.kind };
    const identity = { ...(step_id !== undefined && { step_id }), action: { type, ...detail } };
    try {
      return { ...identity, ok: true, output: await this.#attemptWithRetries(action) };
    } catch (cause) {
      const { errorCode, message, details } = toFinding(cause, action);
      const error = toErrorAsDoc(errorCode, message, this.#live.redact(details));
      const relatedLogs = cause instanceof PageTimeout ? undefined : await this.#readLogTail();
      return {
        ...identity,
        ok: false,
        severity: error.severity,
        error,
        ...(relatedLogs && { relatedLogs }),
      };
    }
  }

  async #attemptWithRetries(action: CheckAction): Promise<unknown> {
    const { depends_on } = action;
    if (depends_on && !this.#results.some(({ step_id, ok }) => ok && step_id === depends_on)) {
      throw new Finding(
        'INVALID_PARAMS',
        'Skipped: the action that this one depends on has not passed',
        { expected: depends_on },
      );
    }
    const { max, backoffMs } = this.#request.options?.retry ?? {};
    for (let retries = clampInt(max, 0, 0, MAX_RETRIES); ; retries--) {
      try {
        return await this.#attempt(action);
      } catch (error) {
        if (retries === 0 || error instanceof PageTimeout) throw error;
        await sleep(clampInt(backoffMs, 200, 0, READ_TIMEOUT_MS));
      }
    }
  }

  async #attempt(action: CheckAction): Promise<unknown> {
    const live = this.#live;
    const timeoutMs = clampMs(action.timeout_ms, READ_TIMEOUT_MS);
    if (action.type === 'validate') return within(timeoutMs, validate(live, action));
    if (action.type === 'assert') return within(timeoutMs, assert(live, action));
    if (action.type !== 'probe')
      throw new Finding('INVALID_PARAMS', 'Use the action type validate, probe or assert');
    if (action.kind === 'screenshot') return live.screenshot(this.#store);

    const ownsHang = action.kind === 'script' && (await live.isResponding());
    const value = await within(timeoutMs, probe(live, action, timeoutMs)).catch(async (error) => {
      if (ownsHang && error instanceof PageTimeout) await live.interrupt();
      throw error;
    });
    const output = live.redact(value);
    return classifyRefSize(jsonBytes(output)) === 'INLINE'
      ? output
      : this.#store.store(output, 'probe');
  }

  async #readLogTail(): Promise<string[] | undefined> {
    const count = clampInt(this.#request.collect?.logs_tail, 0, 0, 100);
    if (count === 0) return undefined;
    const entries = await this.#live.readHook('__kivostrell_console_log').catch(() => []);
    return this.#live
      .redact(entries.slice(-count))
      .map(({ level, args }) => `[${level}] ${args.join(' ')}`);
  }

  async #collectArtifacts(ok: boolean): Promise<string | undefined> {
    if (this.#results.some(({ error }) => error?.ruleId === UNRESPONSIVE_RULE)) return undefined;
    const { timeline, artifacts } = this.#request.collect ?? {};
    const wantsScreenshot =
      artifacts?.screenshot === 'always' || (artifacts?.screenshot === 'on_fail' && !ok);
    const screenshot = wantsScreenshot
      ? await this.#live.screenshot(this.#store).catch(() => undefined)
      : undefined;
    return this.#live.storeArtifacts(this.#store, {
      timeline,
      requests: artifacts?.har,
      screenshot,
    });
  }
}

function toFinding(error: unknown, { type }: CheckAction): Finding {
  if (error instanceof Finding) return error;
  const code = type === 'validate' ? 'RENDER_EVAL_FAILED' : 'INTERNAL';
  const actual = messageOf(error);
  return error instanceof PageTimeout
    ? new Finding(code, 'Look for an endless loop or an open dialog', {
        ruleId: UNRESPONSIVE_RULE,
        actual,
      })
    : new Finding(code, 'Check again with baseline "clean"', { actual });
}
