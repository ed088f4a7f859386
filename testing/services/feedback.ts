// Fakes of the feedback service (page, log storage, reports) and of the analytics intake.
import { readFileSync } from 'node:fs';
import { Hono } from 'hono';
import { serveOnLoopback } from './serve.ts';

const page = new URL('../../feedback-page/index.html', import.meta.url);

export async function startFeedbackService() {
  const state = {
    bundles: [] as Buffer[],
    reports: [] as { text: unknown; metadata: Record<string, unknown>; files: string[] }[],
    maxBytes: 20 * 1024 * 1024,
    /** The statuses with which to refuse requests, by the start of their path. */
    refusals: {} as Record<string, number>,
  };
  const app = new Hono();
  app.use(async (c, next) => {
    const refusal = Object.entries(state.refusals).find(([path]) => c.req.path.startsWith(path));
    return refusal ? new Response('refused', { status: refusal[1] }) : next();
  });
  app.get('/', (c) => c.html(readFileSync(page, 'utf8')));
  app.post('/v1/feedback/logs/sign', (c) =>
    c.json({
      put_url: new URL('/storage/bundle', c.req.url),
      oss_key: `logs/${state.bundles.length + 1}.tar.gz`,
      expires_at: new Date(Date.now() + 60_000),
      max_bytes: state.maxBytes,
    }),
  );
  app.put('/storage/bundle', async (c) => {
    state.bundles.push(Buffer.from(await c.req.arrayBuffer()));
    return c.body(null, 204);
  });
  app.post('/api/feedback', async (c) => {
    const { text, metadata, ...files } = await c.req.parseBody();
    state.reports.push({ text, metadata: JSON.parse(`${metadata}`), files: Object.keys(files) });
    return c.json({ received: true, id: `report-${state.reports.length}` });
  });
  return Object.assign(state, await serveOnLoopback(app.fetch));
}

export async function startAnalyticsService() {
  const batches: { device_id: string; events: { event_type: string }[] }[] = [];
  const app = new Hono().post('/api/analytics/events', async (c) => {
    batches.push(await c.req.json());
    return c.body(null, 204);
  });
  return { batches, ...(await serveOnLoopback(app.fetch)) };
}
