// A fake of the catalog service. Every logo's content is its own file name.
import type { CatalogV1 } from '@kivostrell/model-catalog';
import { Hono } from 'hono';
import { serveOnLoopback } from './serve.ts';

export function startCatalogService(catalogAt: (origin: string) => CatalogV1) {
  const app = new Hono()
    .get('/catalog/v1.json', (c) => c.json(catalogAt(new URL(c.req.url).origin)))
    .get('/logos/:name', (c) => c.body(c.req.param('name')));
  return serveOnLoopback(app.fetch);
}
