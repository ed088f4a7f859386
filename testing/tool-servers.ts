// MCP servers for tests and benchmarks: the protocol's reference servers as apps, and one that
// misbehaves on request.
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Client } from '@modelcontextprotocol/sdk/client/index.js';
import { StdioClientTransport } from '@modelcontextprotocol/sdk/client/stdio.js';
import { build } from 'esbuild';
import { resolveCapability } from '../contracts/capabilities/registry.ts';
import { allowRights } from './app-views.ts';
import type { OpenDesktop } from './desktop-driver.ts';
import { sampleFiles, writeFiles, zipOf } from './sample-package.ts';

type Files = Record<string, string>;

/** The server bundled into an app's files, and a manifest that declares the tools it lists. */
export async function bundleReferenceServer(
  name: 'everything' | 'filesystem',
  args: string[] = [],
) {
  const main = createRequire(import.meta.url).resolve(
    `@modelcontextprotocol/server-${name}/dist/index.js`,
  );
  const { outputFiles } = await build({
    entryPoints: [main],
    bundle: true,
    write: false,
    platform: 'node',
    format: 'esm',
    minify: true,
    banner: {
      js: "const require = process.getBuiltinModule('module').createRequire(import.meta.url);",
    },
  });
  const files: Files = {
    'entry.mjs': `process.argv.push(...${JSON.stringify(args)});\nawait import('./server/main.mjs');`,
    'server/main.mjs': outputFiles[0]?.text ?? '',
  };
  const { client, close } = await connectOfficialClient(files);
  const { tools } = await client.listTools().finally(close);
  // Declared as a provider with its handlers, because a name in `exports` cannot contain hyphens.
  const declared = tools.map(({ name, title, annotations }) => ({
    name,
    description: title ?? name,
    kind: annotations?.readOnlyHint ? 'read' : 'write',
  }));
  const handlers = tools.map(({ name, description, inputSchema }) => ({
    tool_name: name,
    description,
    input_schema: inputSchema,
  }));
  files['handlers.json'] = JSON.stringify({ format_version: 2, tools: handlers });
  const mcp = { internalProvides: [{ name, expose: { tools: declared } }] };
  return { manifest: { id: `app.local.${name}`, name, mcp }, files };
}

/** Runs an app's `entry.mjs` under the protocol's own client. */
export async function connectOfficialClient(files: Files) {
  const folder = mkdtempSync(join(tmpdir(), 'mcp-server-'));
  writeFiles(folder, files);
  const client = new Client({ name: 'test', version: '1.0.0' });
  const args = [join(folder, 'entry.mjs')];
  await client.connect(
    new StdioClientTransport({ command: process.execPath, args, stderr: 'ignore' }),
  );
  const close = async () => {
    await client.close();
    rmSync(folder, { recursive: true, force: true });
  };
  return { client, close };
}

export async function installApp(
  desktop: OpenDesktop,
  { manifest, files }: { manifest: Record<string, unknown>; files: Files },
): Promise<void> {
  const base64 = zipOf(sampleFiles(manifest, files)).toString('base64');
  const reply = await desktop.shell.evaluate<{ ok: boolean; error?: string; appId: string }>(
    `desktopAPI.kivoImportV2Install(Uint8Array.from(atob('${base64}'), (one) => one.charCodeAt(0)))`,
  );
  if (!reply.ok) throw new Error(`${manifest.id} was not installed: ${reply.error}`);
  // What the import dialog asks about.
  const declared = [manifest.capabilities ?? []].flat().map((name) => resolveCapability(`${name}`));
  const sensitive = declared.filter(({ preventBatchGrant }) => preventBatchGrant);
  const runsServer = 'entry.mjs' in files ? ['host.process.spawn'] : [];
  await allowRights(desktop, reply.appId, ...runsServer, ...sensitive.map(({ id }) => id));
}

/** False also for a process that has ended and waits to be reaped, which can take long in a container. */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return process.platform !== 'linux' || !/\) Z /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));
  } catch {
    return false;
  }
}

/** It ignores SIGTERM and the end of its input, and so does the child that it starts. */
export const unrulyServer = String.raw`
import { spawn } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { createInterface } from 'node:readline';

const stubborn = "process.on('SIGTERM', () => {}); setTimeout(() => process.exit(), 300000);";
eval(stubborn);
const child = spawn(process.execPath, ['-e', stubborn], { stdio: 'ignore' });
const print = (text) => process.stdout.write(text);
const send = (message) => print(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\n');
const forever = (stream, text) => stream.write(text, () => setImmediate(forever, stream, text));
const never = new Promise(() => {});
let count = 0;

const tools = {
  info: () => ({ pids: [process.pid, child.pid], env: process.env }),
  count: async ({ ms = 0 }) => (await new Promise((done) => setTimeout(done, ms)), ++count),
  crash: () => (console.error('last words'), process.exit(3)),
  crash_once({ marker }) {
    if (existsSync(marker)) return 'survived';
    writeFileSync(marker, '');
    process.exit(3);
  },
  quit: () => process.exit(0),
  silent: () => never,
  spin() { for (;;); },
  flood_line: () => (forever(process.stdout, 'x'.repeat(1 << 20)), never),
  flood_lines: () => (forever(process.stdout, 'x\n'.repeat(1 << 14)), never),
  flood_stderr: () => (forever(process.stderr, 'x'.repeat(1 << 20)), never),
  garbage(_, id) {
    print(Buffer.from([0xff, 0xfe, 0, 10]));
    print('log text\n{"cut\n[1,null]\n__KIVO_IPC__\tnope\n');
    send({ id, method: 'roots/list' });
    return '中'.repeat(100000);
  },
  notify: () => (print('__KIVO_IPC__\t{"ch":"news","op":"notify","data":7}\n'), 'sent'),
};

createInterface({ input: process.stdin }).on('line', async (line) => {
  if (!line.startsWith('{')) return;
  const { id, method, params } = JSON.parse(line);
  if (id === undefined || !method) return;
  if (method !== 'tools/call') return send({ id, result: {} });
  const tool = tools[params.name];
  if (!tool) return send({ id, error: { code: -32601, message: 'no such tool' } });
  send({ id, result: await tool(params.arguments ?? {}, id) });
});
`;
