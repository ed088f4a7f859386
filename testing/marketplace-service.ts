// The real marketplace service on a free port, with its login codes in reach.
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { renderCaptcha } from '@kivostrell/marketplace-service/captcha-image';
import { Database } from '@kivostrell/marketplace-service/database';
import {
  DATABASE_FILE,
  type ServiceOptions,
  startMarketplaceService,
} from '@kivostrell/marketplace-service/service';
import { onTestFinished } from 'vitest';
import {
  type MarketplaceInstallRequest,
  type PublishContext,
  type PublishDecisionRequest,
  targetOfDecision,
} from '../contracts/marketplace/records.ts';
import { lineageOf } from '../contracts/package/lineage.ts';
import { peekManifestJson } from '../contracts/package/zip/unpack.ts';
import { sampleAppId, sampleFiles, sha256, zipOf } from './sample-package.ts';

/** A finished package, or the page and manifest fields to build one from. */
type Publishable = { bytes: Uint8Array } | { html?: string; [manifestField: string]: unknown };
type Context = Partial<PublishContext> &
  Pick<PublishDecisionRequest, 'forked_from'> & { changelog?: string };

export type TestMarketplace = Awaited<ReturnType<typeof launchMarketplace>>;

/** Stops with the running test. */
export async function startMarketplace(options?: Parameters<typeof launchMarketplace>[0]) {
  const market = await launchMarketplace(options);
  onTestFinished(market.stop);
  return market;
}

/** For `beforeAll`: the caller stops it. */
export async function launchMarketplace({
  captcha = false,
  ...options
}: Partial<ServiceOptions> & { captcha?: boolean } = {}) {
  const folder = await mkdtemp(join(tmpdir(), 'marketplace-'));
  const codes = new Map<string, string>();
  const recordCaptcha = (digits: string) => {
    codes.set('captcha', digits);
    return renderCaptcha(digits);
  };
  const service = await startMarketplaceService({
    port: 0,
    folder,
    deliverCode: (recipient, code) => codes.set(recipient, code),
    renderCaptcha: captcha ? recordCaptcha : undefined,
    ...options,
  });
  const url = service.origin;
  const lastCode = (recipient: string) => codes.get(recipient) ?? '';
  /** By publisher and app id, so that publishing an app again continues its variant. */
  const lineages = new Map<string, { dna_id: string; variant_id: string }>();

  async function request(method: string, path: string, token?: string, body?: unknown) {
    const response = await fetch(new URL(path, url), {
      method,
      headers: token ? { authorization: `Bearer ${token}` } : {},
      body: body instanceof Uint8Array ? Buffer.from(body) : JSON.stringify(body),
    });
    return { status: response.status, ...(await response.json()) };
  }

  async function call(...args: Parameters<typeof request>) {
    const reply = await request(...args);
    if (!reply.ok) throw new Error(`${args[1]}: ${reply.message}`);
    return reply;
  }

  function packageOf(token: string, app: Publishable, context: Context): Uint8Array {
    if (app.bytes instanceof Uint8Array) return app.bytes;
    const { html, ...manifest } = app as Exclude<Publishable, { bytes: Uint8Array }>;
    const key = `${token} ${manifest.id ?? sampleAppId}`;
    const meta = lineages.get(key) ?? { dna_id: randomUUID(), variant_id: randomUUID() };
    meta.dna_id = context.dna_id ?? meta.dna_id;
    meta.variant_id = context.dna_variant_id ?? meta.variant_id;
    lineages.set(key, meta);
    return zipOf(sampleFiles({ meta, ...manifest }, html ? { 'index.html': html } : {}));
  }

  /** The body that creates a release, as a desktop would send it. */
  async function proposeRelease(token: string, app: Publishable, context: Context = {}) {
    const bytes = packageOf(token, app, context);
    const manifest = (await peekManifestJson(bytes)) ?? {};
    const { dna_id = null, variant_id: dna_variant_id = null } = lineageOf(manifest);
    const { forked_from, changelog = '', ...details } = context;
    const publish_context = { dna_id, dna_variant_id, title: String(manifest.name), ...details };
    const [manifest_app_id, version] = [String(manifest.id), String(manifest.version)];
    const { decision } = await call('POST', '/api/marketplace/publish/decision', token, {
      ...{ ...publish_context, forked_from, manifest_app_id },
      proposed_version: version,
      proposed_artifact_sha256: sha256(bytes),
    });
    const body = {
      ...{ decision, version, manifest_app_id, changelog, publish_context },
      expected_previous_release_id: decision.previous_release_id ?? null,
      artifact_sha256: sha256(bytes),
      artifact_size: bytes.length,
      capability_summary: [],
    };
    return { body, bytes };
  }

  return {
    url,
    folder,
    env: { KIVOSTRELL_MARKETPLACE_URL: url },
    /** The recipient `captcha` gives the digits of the last captcha. */
    lastCode,
    request,
    proposeRelease,

    /** Returns a token of the account `<name>@example.com`. */
    async signIn(username: string): Promise<string> {
      const email = `${username}@example.com`;
      await call('POST', '/api/auth/send-code', undefined, { email });
      const login = { email, code: lastCode(email), username };
      return (await call('POST', '/api/auth/verify', undefined, login)).token;
    },

    async publish(
      token: string,
      app: Publishable = {},
      context?: Context,
    ): Promise<MarketplaceInstallRequest> {
      const { body, bytes } = await proposeRelease(token, app, context);
      const { decision, version, manifest_app_id, artifact_sha256 } = body;
      const created = await call('POST', '/api/marketplace/releases', token, body);
      const { release_id } = created.release;
      await call('PUT', created.artifact_upload_url, undefined, bytes);
      const confirmation = `/api/marketplace/releases/${release_id}/uploaded`;
      await call('PATCH', confirmation, token, { sha256: artifact_sha256 });
      return {
        ...targetOfDecision(decision),
        release_id,
        version,
        manifest_app_id,
        artifact_sha256,
      };
    },

    expireTokens(): void {
      const db = new Database(join(folder, DATABASE_FILE));
      db.run('UPDATE tokens SET expires_at = ?', Date.now() - 1);
      db.close();
    },

    async stop(): Promise<void> {
      await service.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
}
