import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { createAdaptorServer } from '@hono/node-server';
import { Hono } from 'hono';
import { bodyLimit } from 'hono/body-limit';
import { z } from 'zod';
import { resolveCapability } from '../../../contracts/capabilities/registry.ts';
import { readInterFont } from '../../../contracts/theme/read-inter-font.ts';
import { Accounts } from './accounts.ts';
import { Artifacts } from './artifacts.ts';
import { authRoutes, type LoginOptions } from './auth-routes.ts';
import { Catalog } from './catalog.ts';
import { Database } from './database.ts';
import { ApiError, readBody } from './errors.ts';
import { serveFile } from './files.ts';
import { catalogRoutes, type Marketplace, publisherRoutes } from './marketplace-routes.ts';
import { Publishing } from './publishing.ts';
import { seedApps } from './seed.ts';

export interface ServiceOptions extends Partial<LoginOptions> {
  /** 0 picks a free one. */
  port: number;
  /** Loopback by default. */
  bind?: string;
  /** Holds the database and the packages. */
  folder: string;
  /** The address that desktops use, if a reverse proxy stands in front. */
  publicUrl?: string;
  /** App folders to publish at start. */
  seedDir?: string;
  /** Tells older desktops to update. */
  compat?: Partial<
    Record<'min_version' | 'recommended_version' | 'message' | 'upgrade_url', string>
  >;
}

export const DATABASE_FILE = 'marketplace.sqlite';

/** The files under `/market/`. */
const pageDir = fileURLToPath(new URL('../page', import.meta.url));
const pagePolicy =
  "default-src 'self'; img-src 'self' data:; style-src 'self' 'unsafe-inline'; object-src 'none'; base-uri 'none'; frame-ancestors 'none'";
/** A new release brings its screenshot. */
const MAX_RELEASE_REQUEST_BYTES = 16 * 1024 * 1024;
const MAX_REQUEST_BYTES = 256 * 1024;
const CLEAN_UP_INTERVAL_MS = 3600_000;
const countedEvents = /^(app_(launch|first_launch|install|publish)|marketplace_(browse|install))$/;

export async function startMarketplaceService(options: ServiceOptions) {
  const { port, bind = '127.0.0.1', folder, seedDir } = options;
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const db = new Database(join(folder, DATABASE_FILE));
  const artifacts = new Artifacts(join(folder, 'artifacts'));
  const market = {
    accounts: new Accounts(db),
    artifacts,
    catalog: new Catalog(db),
    publishing: new Publishing(db, artifacts),
  };
  const { fetch } = createApp(market, db, options);
  const server = createAdaptorServer({ fetch, overrideGlobalObjects: false }) as Server;
  const cleanUp = () =>
    market.publishing
      .removeAbandonedUploads()
      .catch((error) => console.warn('[marketplace] abandoned uploads were not removed:', error));
  try {
    await cleanUp();
    if (seedDir) await seedApps(market, seedDir);
    await once(server.listen(port, bind), 'listening');
  } catch (error) {
    db.close();
    throw error;
  }
  const cleanUpTimer = setInterval(cleanUp, CLEAN_UP_INTERVAL_MS).unref();
  const host = bind.includes(':') ? `[${bind}]` : bind;
  return {
    origin: `http://${host}:${(server.address() as AddressInfo).port}`,
    async close(): Promise<void> {
      if (!server.listening) return;
      clearInterval(cleanUpTimer);
      server.close().closeAllConnections();
      await once(server, 'close');
      db.close();
    },
  };
}

function createApp(market: Marketplace, db: Database, options: ServiceOptions): Hono {
  const { deliverCode = printCode, renderCaptcha } = options;
  const app = new Hono();

  app.onError((error, c) => {
    if (!(error instanceof ApiError)) console.error(`[marketplace] ${c.req.path} failed:`, error);
    const { status, code, message } =
      error instanceof ApiError
        ? error
        : new ApiError(500, 'E_INTERNAL', 'The marketplace had an internal error.');
    return c.json({ ok: false, code, message }, status);
  });
  app.use(async (c, next) => {
    await next();
    c.header('x-content-type-options', 'nosniff');
    c.header('cache-control', 'no-store');
  });
  app.on(['POST', 'PATCH'], '*', (c, next) => {
    const isRelease = c.req.path === '/api/marketplace/releases';
    const maxSize = isRelease ? MAX_RELEASE_REQUEST_BYTES : MAX_REQUEST_BYTES;
    const onError = () => {
      throw new ApiError(413, 'E_TOO_LARGE', 'The request is too large.');
    };
    return bodyLimit({ maxSize, onError })(c, next);
  });

  app.route('/api/auth', authRoutes(market.accounts, { deliverCode, renderCaptcha }));
  app.route('/api/marketplace', catalogRoutes(market));
  app.route('/api/marketplace', publisherRoutes(market, options.publicUrl));
  app.get('/api/marketplace/compat', (c) => c.json({ ok: true, ...options.compat }));

  // Only daily counts are kept: nothing that identifies a device.
  app.post('/api/analytics/events', async (c) => {
    const batch = z.object({ events: z.array(z.object({ event_type: z.string() })).max(200) });
    const types = (await readBody(c, batch)).events.map((event) => event.event_type);
    const count = `INSERT INTO event_counts VALUES (date(), ?, 1)
      ON CONFLICT DO UPDATE SET count = count + 1`;
    db.transaction(() => {
      for (const type of types) if (countedEvents.test(type)) db.run(count, type);
    });
    return c.json({ ok: true });
  });

  app.get('/', (c) => c.redirect('market/'));
  app.get('/market', (c) => c.redirect(`market/${new URL(c.req.url).search}`));
  // The page describes permissions in the words of the desktop's install dialog.
  app.get('/market/permissions', (c) => {
    const locale = c.req.query('locale') === 'zh' ? 'zh' : 'en';
    const describe = (name: string) => {
      const { knownByEngine, description, confirmRationale } = resolveCapability(name, locale);
      return (knownByEngine && (description || confirmRationale)) || name;
    };
    return c.json((c.req.queries('name') ?? []).map(describe));
  });
  app.get('/market/inter/:weight', async (c) => {
    const font = await readInterFont(Number(c.req.param('weight')));
    return font ? c.body(font, 200, { 'content-type': 'font/woff2' }) : c.notFound();
  });
  app.get('/market/*', (c) => {
    const path = c.req.path.slice('/market/'.length) || 'index.html';
    return serveFile(pageDir, path, { 'content-security-policy': pagePolicy });
  });
  return app;
}

/** There is no mail or SMS sender: the operator passes the code on. */
function printCode(recipient: string, code: string): void {
  console.log(`[marketplace] login code for ${recipient}: ${code}`);
}
