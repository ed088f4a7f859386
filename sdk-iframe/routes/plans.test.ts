import { expect, onTestFinished, test } from 'vitest';
import { startAuthoringServer } from '../../testing/authoring-server.ts';
import { type ModelTurn, startModelServer } from '../../testing/model-server.ts';
import { AuthoringPlanStore } from '../plans/plan-store.ts';

test('a plan is revised by a read-only agent until it is approved', async () => {
  let turns: (ModelTurn | (() => Promise<ModelTurn>))[] = [];
  const model = await startModelServer({
    turns() {
      const turn = turns.shift() ?? { status: 400, error: 'unexpected request' };
      return typeof turn === 'function' ? turn() : turn;
    },
  });
  onTestFinished(model.close);
  const server = await startAuthoringServer();
  const store = new AuthoringPlanStore({ root: server.config.planRoot });
  for (const op of ['create', 'edit'] as const) {
    const plannerPayload = { steps: ['First draft'] };
    store.createDraft({ planId: op, op, runId: 'r', appId: 'a', prompt: 'Timer', plannerPayload });
  }
  const post = async (path: string, body: object = {}, ...script: typeof turns) => {
    turns = script;
    const route = { apiKey: 'test-key', model: 'm', baseUrl: model.url };
    const response = await server.post(`/api/authoring-plans/${path}`, { ...route, ...body });
    return { status: response.status, ...((await response.json()) as object) };
  };
  const json = { text: '{"title":"Blue timer","steps":["Paint it"]}' };
  const lastRequest = () => model.requests.at(-1)?.body;

  expect(await post('a%20b/approve')).toEqual({ status: 400, error: 'invalid planId' });
  expect(await post('none/feedback')).toEqual({ status: 404, error: 'plan not found' });
  expect(await post('create/feedback', { cwd: '/' })).toMatchObject({ status: 400 });

  const feedback = 'Blue'.padEnd(5000, '!');
  expect(await post('create/feedback', { feedback }, json)).toMatchObject({
    plan: {
      revision: 2,
      steps: ['Paint it'],
      feedback: feedback.slice(0, 4000),
      capabilityPlan: { manifestCapabilities: ['storage'] },
      revisionHistory: [{ revision: 1, steps: ['First draft'] }],
    },
  });
  expect(JSON.stringify(lastRequest().messages)).toMatch(/Timer.*First draft.*Blue!/);
  expect(lastRequest().tools ?? []).toEqual([]);
  await post('edit/regenerate', {}, json);
  expect(lastRequest().tools.map(({ name }: { name: string }) => name)).toEqual([
    'Read',
    'Glob',
    'Grep',
    'LS',
  ]);

  const prose = { text: '方案：\n1. a\n2. b\n3. c' };
  const cases: [ModelTurn[], unknown][] = [
    [[prose, json], ['Paint it']],
    [
      [prose, { text: 'No JSON, sorry.' }],
      ['a', 'b', 'c'],
    ],
    [
      Array(3).fill({ tools: [{ name: 'Write', input: {} }] }),
      expect.arrayContaining([expect.stringContaining('创建单页应用骨架')]),
    ],
  ];
  for (const [script, steps] of cases) {
    expect(await post('create/regenerate', {}, ...script)).toMatchObject({
      plan: { steps, feedback: 'regenerate' },
    });
  }
  expect(await post('create/regenerate', {}, { status: 401, error: 'bad key' })).toEqual({
    status: 502,
    error: 'bad key',
  });

  expect(await post('create/reject', { reason: ' no ' })).toMatchObject({
    plan: { status: 'rejected', rejectReason: 'no', revision: 5 },
  });
  const approveMeanwhile = async () => {
    await post('create/approve');
    return json;
  };
  const refusal = { status: 409, plan: { revision: 5, executionToken: expect.any(String) } };
  expect(await post('create/feedback', { feedback: 'Red' }, approveMeanwhile)).toMatchObject(
    refusal,
  );
  const requestCount = model.requests.length;
  expect(await post('create/regenerate')).toMatchObject(refusal);
  expect(model.requests).toHaveLength(requestCount);
});
