import { Hono } from 'hono';
import {
  IDENTITY_FIELDS,
  type SdkIframeHealth,
  type SdkIframeServerIdentity,
  SERVER_NAME,
} from '../../contracts/authoring/server-routes.ts';
import type { ServerContext } from '../server/context.ts';

/** Tells a launcher whether this server was started for its folders and programs. */
export function healthRoutes({ config }: ServerContext): Hono {
  const { KIVOSTRELL_DEV_INSTANCE, KIVOSTRELL_INSTANCE, KIVOSTRELL_INSTANCE_MANIFEST } =
    process.env;
  const identity = Object.fromEntries(IDENTITY_FIELDS.map((field) => [field, config[field]]));
  const health: SdkIframeHealth = {
    ok: true,
    name: SERVER_NAME,
    pid: process.pid,
    agent: config.agent,
    ...(identity as SdkIframeServerIdentity),
    dev_instance:
      KIVOSTRELL_DEV_INSTANCE === '1' ||
      Boolean(KIVOSTRELL_INSTANCE || KIVOSTRELL_INSTANCE_MANIFEST),
    instance_id: KIVOSTRELL_INSTANCE || null,
    manifest_path: KIVOSTRELL_INSTANCE_MANIFEST || null,
  };
  return new Hono().get('/api/health', (c) => c.json(health));
}
