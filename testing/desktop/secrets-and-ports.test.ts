// With every subsystem in use: no key is left where others can read it, and no port serves a stranger.
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { request as httpRequest } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { join, relative } from 'node:path';
import { gunzipSync } from 'node:zlib';
import { unzipSync } from 'fflate';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { previewHostname } from '../../contracts/authoring/preview-address.ts';
import { type OpenDesktop, openDesktop } from '../desktop-driver.ts';
import { findFilesWith } from '../find-files-with.ts';
import { CHAT_APP, callApi, DIARY_APP, fillProfile, startServices } from '../full-profile.ts';

describe.runIf(process.platform === 'linux')('in a full profile', () => {
  let services: Awaited<ReturnType<typeof startServices>>;
  let desktop: OpenDesktop;
  let argumentsWhileBuilding = '';

  const processes = () => descendantsOf(desktop.program.pid ?? 0);
  const commandLines = () => processes().map(({ args }) => args);

  beforeAll(async () => {
    services = await startServices();
    desktop = await openDesktop({ env: services.env });
    await fillProfile(desktop, services, () => {
      argumentsWhileBuilding = commandLines().join('\n');
    });
  });
  afterAll(async () => {
    await desktop?.close();
    await services?.close();
  });

  test('every port is on loopback and refuses a stranger', async () => {
    const route = { upstreamBaseUrl: services.model.url, upstreamApiKey: services.keys.model };
    await callApi(desktop, 'protocolProxy.startSidecar', { ...route, target: 'openai-chat' });
    const readPort = (file: string) =>
      JSON.parse(readFileSync(join(desktop.userData, file), 'utf8')).port;
    const listeners = listenersOf(processes().map(({ pid }) => pid));
    const authoringPort = readPort('sdk-iframe-port.json');
    expect(listeners.map(({ port }) => port)).toEqual(
      expect.arrayContaining([authoringPort, readPort('cli-bridge.json')]),
    );

    const routes = [
      ...['GET /', 'GET /api/health', 'GET /api/v1/apps', `GET /${CHAT_APP}/index.html`],
      ...['POST /notify', 'POST /v1/messages', 'POST /api/orchestrator-create'],
    ];
    const strangers = [{}, { origin: 'https://evil.example' }, { host: 'evil.example' }];
    const served: string[] = [];
    for (const { address, port } of listeners) {
      expect(address, `the address of port ${port}`).toBe('0100007F');
      for (const headers of strangers) {
        for (const route of routes) {
          const status = await statusOf(port, route, headers);
          if (![401, 403, 404].includes(status)) {
            served.push(`${port} ${route} ${JSON.stringify(headers)}: ${status}`);
          }
        }
      }
    }
    expect(served).toEqual([]);

    // A preview answers only under its host name, which any local process can claim.
    const preview = `GET /apps/${CHAT_APP}/index.html`;
    const host = `${previewHostname(CHAT_APP)}:${authoringPort}`;
    expect(await statusOf(authoringPort, preview, { host })).toBe(401);
  });

  test('no key is on disk, in a log, a bundle, a package, a prompt or a command line', async () => {
    const contentOf = (bytes: Uint8Array) => Buffer.concat(Object.values(unzipSync(bytes)));
    const exporting = `desktopAPI.kivoExportV2('${DIARY_APP}').then((one) => [...one])`;
    const exported = await desktop.shell.evaluate<number[]>(exporting);
    await callApi(desktop, 'uploadFeedbackLogs');
    const places: Record<string, string | Buffer> = {
      'feedback bundle': gunzipSync(services.feedback.bundles[0] ?? ''),
      'exported package': contentOf(Uint8Array.from(exported)),
      'command lines': argumentsWhileBuilding + commandLines(),
      prompts: JSON.stringify(services.model.requests.map(({ body }) => body)),
      'web storage': await desktop.shell.evaluate<string>('JSON.stringify(localStorage)'),
      terminal: desktop.output(),
    };
    expect(argumentsWhileBuilding).toContain('authoring run');
    const { token } = (await desktop.call('ensureSdkIframeServer')) as { token: string };
    // The browser writes its storage when it closes.
    await desktop.close({ keepsHome: true });
    vi.stubEnv('KIVOSTRELL_USER_DATA_DIR', desktop.userData);
    const packing = await import('../../main/marketplace/prepare-package.ts');
    const { sha256 } = await packing.preparePackage(CHAT_APP);
    places['published package'] = contentOf(packing.findPreparedBytes(sha256));

    const leaks = Object.entries({ ...services.keys, 'authoring token': token }).flatMap(
      ([name, key]) => {
        const forms = encodingsOf(key);
        const files = findFilesWith(forms, desktop.home).map((file) =>
          relative(desktop.home, file),
        );
        const others = Object.entries(places)
          .filter(([, content]) => forms.some((form) => content.includes(form)))
          .map(([place]) => place);
        return [...files, ...others].map((place) => `${name}: ${place}`);
      },
    );
    expect(leaks).toEqual([]);
  });
});

/** Plain, URL-encoded, UTF-16, and base64 at each of its three alignments. */
function encodingsOf(key: string): string[] {
  const inBase64 = [0, 1, 2].flatMap((skipped) =>
    (['base64', 'base64url'] as const).map((encoding) =>
      Buffer.from(key.slice(skipped)).toString(encoding).slice(0, -4),
    ),
  );
  return [key, encodeURIComponent(key), [...key].join('\0'), ...inBase64];
}

/** The process itself comes first. */
function descendantsOf(root: number): { pid: number; args: string }[] {
  const table = execFileSync('ps', ['-Awwo', 'pid=,ppid=,args='], { encoding: 'utf8' });
  const rows = Array.from(table.matchAll(/^ *(\d+) +(\d+) (.*)$/gm), ([, pid, parent, args]) => ({
    pid: Number(pid),
    parent: Number(parent),
    args: args ?? '',
  }));
  const tree = rows.filter(({ pid }) => pid === root);
  for (const { pid } of tree) tree.push(...rows.filter(({ parent }) => parent === pid));
  return tree;
}

/** The TCP sockets on which these processes listen. Addresses are in the kernel's hex notation. */
function listenersOf(pids: number[]): { address: string; port: number }[] {
  const orNone = <T>(read: () => T[]) => {
    try {
      return read();
    } catch {
      return []; // It has ended or closed meanwhile.
    }
  };
  const descriptors = pids.flatMap((pid) =>
    orNone(() => readdirSync(`/proc/${pid}/fd`)).flatMap((fd) =>
      orNone(() => [readlinkSync(`/proc/${pid}/fd/${fd}`)]),
    ),
  );
  return ['tcp', 'tcp6']
    .flatMap((table) => orNone(() => readFileSync(`/proc/net/${table}`, 'utf8').split('\n')))
    .map((line) => line.trim().split(/[\s:]+/))
    .filter((row) => row[5] === '0A' && descriptors.includes(`socket:[${row[13]}]`))
    .map(([, address = '', port = '']) => ({ address, port: Number.parseInt(port, 16) }));
}

/** Over HTTP, or over HTTPS if the port does not speak that. */
async function statusOf(port: number, route: string, headers: object): Promise<number> {
  const [method, path] = route.split(' ');
  const options = { host: '127.0.0.1', port, method, path, headers: { ...headers }, agent: false };
  const [response] = await once(httpRequest(options).end(), 'response').catch(() =>
    once(httpsRequest({ ...options, rejectUnauthorized: false }).end(), 'response'),
  );
  response.destroy();
  return response.statusCode;
}
