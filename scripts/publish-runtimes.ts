// Builds the Node runtime tarballs and the index that desktops install them from, and uploads both.
//
//   node scripts/publish-runtimes.ts [--node=x.y.z] [--dry-run] [--keep]
//
// PUBLIC_BASE is the https address that serves the storage location OSS_PREFIX. Desktops then get
// KIVOSTRELL_RUNTIME_INDEX_URL=<PUBLIC_BASE>/index.json. KIVOSTRELL_NODE_DIST_URL names a mirror.
import { spawnSync } from 'node:child_process';
import { mkdir, mkdtemp, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import { isWithin } from '@kivostrell/node-kit/path-containment';
import { unzipSync } from 'fflate';
import { create, list } from 'tar';
import { messageOf } from '../contracts/message-of.ts';
import {
  computeFileSha256,
  downloadFile,
  fetchText,
} from '../main/host-process/managed/download.ts';
import { nodeReleaseUrl, parseShasumsLine } from '../main/host-process/managed/node-releases.ts';
import type { RuntimeIndexEntry } from '../main/host-process/managed/published-index.ts';

const DEFAULT_NODE_VERSION = '22.22.3';
const TARGETS = [
  { os: 'darwin', arch: 'arm64', build: 'darwin-arm64.tar.gz' },
  { os: 'darwin', arch: 'x64', build: 'darwin-x64.tar.gz' },
  { os: 'linux', arch: 'x64', build: 'linux-x64.tar.gz' },
  { os: 'win32', arch: 'x64', build: 'win-x64.zip' },
] as const;

interface Release {
  version: string;
  shasums: string;
  workDir: string;
  publicBase: string;
}

const log = (line: string) => console.log(`[publish-runtimes] ${line}`);

await publish().catch((error) => {
  console.error(`[publish-runtimes] ⛔ ${messageOf(error)}`);
  process.exitCode = 1;
});

async function publish(): Promise<void> {
  const { version, isDryRun, keeps, publicBase } = readSettings();
  const workDir = await mkdtemp(join(tmpdir(), 'kivostrell-runtimes-'));
  const out = join(workDir, 'out');
  await mkdir(out);
  const mode = isDryRun ? ' · DRY-RUN' : '';
  log(`Node ${version} · ${TARGETS.length} 平台 · workDir=${workDir}${mode}`);
  try {
    const shasums = await fetchText(announce(version, 'SHASUMS256.txt'));
    const runtimes: RuntimeIndexEntry[] = [];
    for (const target of TARGETS) {
      runtimes.push(await buildTarget(target, { version, shasums, workDir, publicBase }));
    }
    const index = JSON.stringify(
      { version: new Date().toISOString().slice(0, 10), runtimes },
      null,
      2,
    );
    await writeFile(join(out, 'index.json'), `${index}\n`);
    log(`index.json 生成（${runtimes.length} 条）`);
    if (isDryRun) return log(`DRY-RUN：跳过上传。产物在 ${out}\n${index}`);
    for (const { url } of runtimes) upload(join(out, basename(url)));
    // Last, so that it never names a tarball that isn't there yet.
    upload(join(out, 'index.json'), '--content-type', 'application/json');
    log(`✅ 发布完成 → ${publicBase}/index.json`);
  } finally {
    if (keeps) log(`--keep：构建目录保留在 ${workDir}`);
    else await rm(workDir, { recursive: true, force: true });
  }
}

function readSettings() {
  const { values } = parseArgs({
    options: {
      node: { type: 'string', default: DEFAULT_NODE_VERSION },
      'dry-run': { type: 'boolean' },
      keep: { type: 'boolean' },
    },
  });
  const { node: version, 'dry-run': isDryRun, keep: keeps } = values;
  if (!/^\d+\.\d+\.\d+$/.test(version)) {
    throw new Error(`--node 不是合法 x.y.z: ${JSON.stringify(version)}`);
  }
  const { PUBLIC_BASE: publicBase, OSS_PREFIX } = process.env;
  if (!publicBase?.startsWith('https://')) throw new Error('PUBLIC_BASE 必须是 https 地址');
  if (!isDryRun && !OSS_PREFIX) throw new Error('缺少 OSS_PREFIX');
  if (!isDryRun && spawnSync('ossutil', ['help'], { stdio: 'ignore' }).error) {
    throw new Error('缺少 ossutil（上传需要）。装好后重跑，或先用 --dry-run 只构建。');
  }
  return { version, isDryRun, keeps, publicBase };
}

async function buildTarget(
  { os, arch, build }: (typeof TARGETS)[number],
  { version, shasums, workDir, publicBase }: Release,
): Promise<RuntimeIndexEntry> {
  log(`── ${os}-${arch} ──`);
  const sourceName = `node-v${version}-${build}`;
  const source = join(workDir, sourceName);
  const expected = parseShasumsLine(shasums, sourceName);
  if (!expected) throw new Error(`SHASUMS256.txt 里找不到 ${sourceName}`);
  await downloadFile(announce(version, sourceName), source);
  const computed = await computeFileSha256(source);
  if (computed !== expected) {
    throw new Error(`${sourceName} sha256 不符：期望 ${expected} 实得 ${computed}`);
  }
  log(`${os}-${arch}: 官方包 sha256 校验通过`);

  const name = `node-${version}-${os}-${arch}.tar.gz`;
  const output = join(workDir, 'out', name);
  if (os === 'win32') await repackage(source, output, join(workDir, `stage-${os}-${arch}`));
  else await rename(source, output);
  await verifyLayout(output, os === 'win32' ? 'bin/node.exe' : 'bin/node');
  const [sha256, { size }] = await Promise.all([computeFileSha256(output), stat(output)]);
  const sizeMiB = (size / 2 ** 20).toFixed(1);
  log(`${os}-${arch}: ${name} 就绪 (${sizeMiB}M, sha256=${sha256.slice(0, 12)}…)`);
  return { kind: 'node', version, os, arch, sha256, url: `${publicBase}/${name}`, size };
}

/** The Windows build has no `bin` folder, so all of it moves into one. */
async function repackage(zip: string, output: string, stage: string): Promise<void> {
  const [zipTop, top] = [basename(zip, '.zip'), basename(output, '.tar.gz')];
  const bin = join(stage, top, 'bin');
  for (const [name, bytes] of Object.entries(unzipSync(await readFile(zip)))) {
    const file = join(bin, name.slice(zipTop.length));
    if (!name.startsWith(`${zipTop}/`) || !isWithin(bin, file)) {
      throw new Error(`win zip 顶层目录缺失：期望 ${zipTop}`);
    }
    if (name.endsWith('/')) continue;
    await mkdir(dirname(file), { recursive: true });
    await writeFile(file, bytes);
  }
  await create({ gzip: true, portable: true, file: output, cwd: stage }, [top]);
}

async function verifyLayout(file: string, executable: string): Promise<void> {
  const paths: string[] = [];
  await list({ file, onReadEntry: ({ path }) => paths.push(path.replace(/^[^/]*\//, '')) });
  if (paths.includes(executable)) return;
  throw new Error(`${basename(file)}: strip-components=1 后缺少 ${executable}（解压契约不满足）`);
}

function announce(version: string, fileName: string): string {
  const url = nodeReleaseUrl(`v${version}`, fileName);
  log(`download ${url}`);
  return url;
}

function upload(file: string, ...options: string[]): void {
  log(`upload ${basename(file)}`);
  const destination = `${process.env.OSS_PREFIX}/${basename(file)}`;
  const args = ['cp', file, destination, '-f', '--acl', 'public-read', ...options];
  const { status } = spawnSync('ossutil', args, { stdio: 'inherit' });
  if (status !== 0) throw new Error(`ossutil ${args.join(' ')} 失败 status=${status}`);
}
