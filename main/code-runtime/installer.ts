import { dirname, join } from 'node:path';
import type {
  RuntimeInstallProgress,
  RuntimeLanguage,
} from '../../contracts/engine/runtime-install.ts';
import { withFolderLock } from '../app-home/container-lock.ts';
import { getCodeRuntimesDir } from '../engine-bridge/engine-folders.ts';
import { fetchText } from '../host-process/managed/download.ts';
import { installArtifact, removeStaleStaging } from '../host-process/managed/install-artifact.ts';
import { failingAs, InstallError } from '../host-process/managed/install-error.ts';
import { resolveDownloadTarget } from './download-targets.ts';
import { installOfficePackages } from './office-packages.ts';

type Report = (progress: RuntimeInstallProgress) => void;

const progressIntervalMs = 100;
const interpreters =
  process.platform === 'win32'
    ? { python: 'python.exe', node: 'node.exe' }
    : { python: 'bin/python3', node: 'bin/node' };

/** `isPartial`: the runtime works, but office packages are missing. */
export function installRuntime(language: RuntimeLanguage, signal: AbortSignal, report: Report) {
  const folder = join(getCodeRuntimesDir(), language);
  // A cancelled install may still be cleaning up.
  return withFolderLock(folder, async () => {
    report({ status: 'resolving' });
    const download = await findDownload(language, signal);
    await removeStaleStaging(dirname(folder));
    const executable = interpreters[language];
    await installArtifact({ ...download, executable, isArchive: true }, folder, {
      signal,
      onProgress: reportDownload(report),
      onStage: (status) => report({ status }),
    });
    const resolvedBin = join(folder, executable);
    const isPartial =
      language === 'python' && !(await installOfficePackages(resolvedBin, signal, report));
    return { resolvedBin, isPartial };
  });
}

async function findDownload(language: RuntimeLanguage, signal: AbortSignal) {
  const { platform, arch } = process;
  const target = resolveDownloadTarget(language, platform, arch);
  if (!target) {
    const message = `There is no portable ${language} for ${platform}-${arch}.`;
    throw new InstallError('NO_PUBLISHED_RUNTIME', message);
  }
  const { tarballUrl: url, sha256Url, findSha256 } = target;
  const sha256 = findSha256(
    await failingAs('DOWNLOAD_FAILED', () => fetchText(sha256Url, { signal })),
  );
  if (!sha256) throw new InstallError('CHECKSUM_FAILED', `${sha256Url} has no digest for ${url}`);
  return { url, sha256 };
}

function reportDownload(report: Report) {
  let reportedAt = 0;
  return (bytesReceived: number, bytesTotal: number | undefined) => {
    if (Date.now() - reportedAt < progressIntervalMs && bytesReceived !== bytesTotal) return;
    reportedAt = Date.now();
    const share = bytesTotal && { bytesTotal, percent: (100 * bytesReceived) / bytesTotal };
    report({ status: 'downloading', bytesReceived, ...share });
  };
}
