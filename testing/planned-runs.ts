// What tests of planned runs share: the scripted planner, and a checked view of a run's events.
import { expect, onTestFinished, vi } from 'vitest';
import { type RunEvent, readRunEvents } from '../contracts/authoring/run-events.ts';
import { plannedRunRoutes } from '../sdk-iframe/routes/planned-runs.ts';
import { runControlRoutes } from '../sdk-iframe/routes/run-control.ts';
import { readServerConfig } from '../sdk-iframe/server/config.ts';
import { createServerContext } from '../sdk-iframe/server/context.ts';
import { MODEL_KEY, runRequest } from './authoring-script.ts';
import { authoringServerEnv } from './authoring-server.ts';
import { type ModelScript, type ModelTurn, startModelServer } from './model-server.ts';

export const planAnswer = (...steps: string[]): ModelTurn => ({
  text: JSON.stringify({ title: 'Counter', summary: 'A button that counts', steps }),
});

/** Fails unless the run has exactly one end event, as its last, and never shows the key. */
export function readPlannedRun(events: RunEvent[]) {
  const ends = events.filter(({ event }) => ['done', 'error', 'aborted'].includes(event));
  expect(ends).toEqual([events.at(-1)]);
  expect(JSON.stringify(events)).not.toContain(MODEL_KEY);
  const rows = events.map(({ event, data }) => {
    const fields = data as unknown as Record<string, unknown>;
    const subtype = event === 'health_event' ? fields.kind : event !== 'message' && fields.type;
    return { name: String(subtype || event), fields };
  });
  return {
    end: { event: ends[0]?.event, ...rows.at(-1)?.fields } as Record<string, unknown>,
    /** Events are named by their kind or type where they have one. */
    all: (wanted: string) => rows.filter(({ name }) => name === wanted).map(({ fields }) => fields),
    /** The names that match, in order. */
    course: (pattern: RegExp) => rows.map(({ name }) => name).filter((name) => pattern.test(name)),
  };
}

interface InProcessOptions {
  appId: string;
  turns: ModelScript['turns'];
  /** That of a desktop, for a run that is to install something. */
  home?: string;
  env?: Record<string, string> | undefined;
}

/** Serves the routes of planned runs in this process, where the watchdog can get a fake clock. */
export async function serveInProcess({ appId, turns, home, env }: InProcessOptions) {
  onTestFinished(() => {
    vi.useRealTimers();
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  });
  for (const [name, value] of Object.entries({ ...authoringServerEnv(home), ...env })) {
    vi.stubEnv(name, value);
  }
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  const server = createServerContext(readServerConfig(process.env));
  const routes = plannedRunRoutes(server).route('/', runControlRoutes(server));
  const model = await startModelServer({ turns, apiKey: MODEL_KEY, slices: 'events' });
  onTestFinished(model.close);
  const post = async (path: string, body: object, type = 'application/json') =>
    routes.request(path, {
      method: 'POST',
      headers: { 'Content-Type': type },
      body: JSON.stringify(body),
    });

  function approvePlan() {
    const plannerPayload = { steps: ['Write the page'] };
    const draft = { runId: 'r', appId, op: 'create', prompt: 'A counter', plannerPayload } as const;
    const plan = server.plans.approve(server.plans.createDraft(draft)?.planId ?? '');
    return { approvedPlanId: plan?.planId, approvedPlanToken: plan?.executionToken };
  }

  async function start(fields: object = approvePlan()) {
    const request = { ...runRequest(model, { appId }), ...fields };
    const response = await post('/api/chat', request);
    const events: RunEvent[] = [];
    const reading = (async () => {
      for await (const event of readRunEvents(response)) events.push(event);
    })();
    return {
      runId: request.runId,
      hasSent: (text: string) => JSON.stringify(events).includes(text),
      async ended() {
        await reading;
        // Whatever the run left running must not add to its log.
        await Promise.all(model.requests.map(({ closed }) => closed));
        expect(server.runStore.readEvents(request.runId)).toHaveLength(events.length);
        expect(server.registry.activeRuns.has(request.runId)).toBe(false);
        return { ...readPlannedRun(events), record: server.runStore.readRun(request.runId) };
      },
    };
  }
  return { server, model, post, start, approvePlan };
}

/** Timeouts stay real, since the agent and its sockets need them. */
export const fakeTheWatchdogClock = () =>
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
