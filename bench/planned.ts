// The same creations as planned runs and as orchestrator runs, on the whole desktop with a scripted
// model. The self-test's fixed waits are shortened, so that the ratio shows the runs' own work.
// The ratio is above 1 because a planned run does more: it drafts a plan first, starts a tool
// server for each prompt, stores every delta, reads the app's logs and writes a capsule.
import { type RunEvent, readRunEvents } from '../contracts/authoring/run-events.ts';
import { bearerHeader, type ServerAccess } from '../contracts/authoring/server-routes.ts';
import { counterPage, editPage, runRequest, writePage } from '../testing/authoring-script.ts';
import { openDesktop } from '../testing/desktop-driver.ts';
import { type ModelTurn, startModelServer } from '../testing/model-server.ts';
import type { BenchmarkResult } from './compare.ts';
import { type RunResult, SdkCliComparisonHarness } from './planned/comparison.ts';

const working = 'count.textContent = ++clicks;';
const repaired = (bug: string) => [...writePage(counterPage(bug)), ...editPage(bug, working)];
/** Every delta is an event of a planned run, which is stored before it is sent. */
const fastStream = [...writePage(counterPage()).slice(0, 1), { text: Array(20_000).fill('word ') }];

const fixtures = [
  { name: 'simple', turns: writePage(counterPage()) },
  { name: 'invalid', turns: repaired('eval("1");') },
  { name: 'throws', turns: repaired('renderList();') },
  { name: 'fast-stream', turns: fastStream },
];
type Case = (typeof fixtures)[number];

export default async function measurePlannedRuns(): Promise<BenchmarkResult> {
  const desktop = await openDesktop();
  try {
    const server = (await desktop.call('ensureSdkIframeServer')) as ServerAccess;
    const { fixtures: results, summary } = await new SdkCliComparisonHarness<Case>({
      runSdkCandidate: (fixture) => runPlanned(server, fixture),
      runCliBaseline: (fixture) => runOrchestrated(server, fixture),
    }).runFixtures(fixtures);
    const details = results.flatMap(({ fixture, sdk, cli }) =>
      Object.entries({ planned: sdk, orchestrator: cli }).map(
        ([path, { ok, error, durationMs, previewReadyMs, repairCount }]) =>
          `${fixture}, ${path}: ${ok ? 'ok' : error}, ${durationMs} ms, preview after ${previewReadyMs} ms, ${repairCount} repairs`,
      ),
    );
    const ratio = Number(summary.sdk.averageDurationMs) / Number(summary.cli.averageDurationMs);
    return { ratio, goal: 1.5, details: [...details, JSON.stringify(summary)] };
  } finally {
    await desktop.close();
  }
}

async function runPlanned(server: ServerAccess, { name, turns }: Case): Promise<RunResult> {
  const appId = `app.local.planned-${name}`;
  const plan = { text: JSON.stringify({ title: 'Counter', steps: ['Write the page'] }) };
  const { planId } = (await follow(server, '/api/chat', { appId }, [plan])).end;
  const reply = await post(server, `/api/authoring-plans/${planId}/approve`);
  const { executionToken } = ((await reply.json()) as { plan: { executionToken: string } }).plan;
  const approval = { approvedPlanId: planId, approvedPlanToken: executionToken };
  const { end, ...figures } = await follow(server, '/api/chat', { appId, ...approval }, turns);
  const ok = end.ok === true;
  return { ...figures, ok, ...(!ok && { error: String(end.message) }) };
}

async function runOrchestrated(server: ServerAccess, { name, turns }: Case): Promise<RunResult> {
  const appId = `app.local.orchestrated-${name}`;
  const { end, ...figures } = await follow(server, '/api/orchestrator-create', { appId }, turns);
  const ok = end.outcome === 'delivered';
  return { ...figures, ok, ...(!ok && { error: String(end.resultText) }) };
}

const post = ({ url, token }: ServerAccess, path: string, body = {}) =>
  fetch(url + path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...bearerHeader(token) },
    body: JSON.stringify(body),
  });

async function follow(
  server: ServerAccess,
  path: string,
  fields: { appId: string },
  turns: ModelTurn[],
) {
  const model = await startModelServer({ turns, slices: 'events' });
  const startedAt = Date.now();
  const response = await post(server, path, runRequest(model, fields));
  let last: RunEvent | undefined;
  let previewReadyMs: number | undefined;
  let evidence: Pick<RunResult, 'runtimeEvidence' | 'interactionPath'> = {};
  for await (last of readRunEvents(response)) {
    if (
      last.event === 'health_event' &&
      last.data.kind === 'visual_runtime_evidence_collect_done'
    ) {
      evidence = {
        runtimeEvidence: { blockerCount: Number(last.data.blockerCount) },
        interactionPath: { required: true, passed: last.data.interactionOk === true },
      };
    }
    if (last.event === 'app_preview_ready') previewReadyMs ??= Date.now() - startedAt;
  }
  await model.close();
  // The first prompt takes two model calls, and so does each repair.
  const repairCount = Math.ceil(model.requests.length / 2) - 1;
  const end: Record<string, unknown> = { ...last?.data };
  return { end, previewReadyMs, repairCount, ...evidence };
}
