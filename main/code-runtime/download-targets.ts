// The official portable builds of Python and Node.js, and where their digests are published.
import type { RuntimeLanguage } from '../../contracts/engine/runtime-install.ts';
import { ownValue } from '../../contracts/records.ts';
import { nodeReleaseUrl, parseShasumsLine } from '../host-process/managed/node-releases.ts';

const PYTHON_VERSION = '3.13.4';
const PYTHON_PBS_TAG = '20250604';
const NODE_VERSION = 'v22.15.0';
const pythonReleases = 'https://github.com/astral-sh/python-build-standalone/releases/download';

const pythonTriples = {
  'darwin-arm64': 'aarch64-apple-darwin',
  'darwin-x64': 'x86_64-apple-darwin',
  'linux-arm64': 'aarch64-unknown-linux-gnu',
  'linux-x64': 'x86_64-unknown-linux-gnu',
  'win32-x64': 'x86_64-pc-windows-msvc-shared',
};

interface DownloadTarget {
  tarballUrl: string;
  sha256Url: string;
  /** Finds the archive's digest in the text at `sha256Url`. */
  findSha256(text: string): string | undefined;
}

export function resolveDownloadTarget(
  language: RuntimeLanguage,
  platform: string,
  arch: string,
): DownloadTarget | undefined {
  if (language === 'python') return pythonTarget(platform, arch);
  if (!/^(darwin|linux|win32)-(arm64|x64)$/.test(`${platform}-${arch}`)) return undefined;
  const build = platform === 'win32' ? `win-${arch}.zip` : `${platform}-${arch}.tar.xz`;
  const name = `node-${NODE_VERSION}-${build}`;
  return {
    tarballUrl: nodeReleaseUrl(NODE_VERSION, name),
    sha256Url: nodeReleaseUrl(NODE_VERSION, 'SHASUMS256.txt'),
    findSha256: (text) => parseShasumsLine(text, name),
  };
}

function pythonTarget(platform: string, arch: string): DownloadTarget | undefined {
  const triple = ownValue(pythonTriples, `${platform}-${arch}`);
  if (!triple) return undefined;
  const name = `cpython-${PYTHON_VERSION}+${PYTHON_PBS_TAG}-${triple}-install_only_stripped.tar.gz`;
  const releases = process.env.KIVOSTRELL_PYTHON_DIST_URL || pythonReleases;
  const tarballUrl = `${releases}/${PYTHON_PBS_TAG}/${name}`;
  return {
    tarballUrl,
    sha256Url: `${tarballUrl}.sha256`,
    findSha256: (text) => /(?<!\S)[0-9a-f]{64}(?!\S)/.exec(text.toLowerCase())?.[0],
  };
}
