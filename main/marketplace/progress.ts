import type { MarketplaceInstallProgress } from '../../contracts/marketplace/records.ts';

export type ProgressListener = (progress: MarketplaceInstallProgress) => void;
export type ProgressReporter = (progress: Omit<MarketplaceInstallProgress, 'release_id'>) => void;

const TICK_MS = 850;
const installSteps = [
  [8, '正在校验安装包'],
  [22, '正在准备安装环境'],
  [38, '正在解包应用'],
  [56, '正在写入应用文件'],
  [74, '正在登记应用能力'],
  [88, '正在完成安装'],
  [92, '即将完成'],
] as const;

/** A listener that fails is ignored: the caller gets the result anyway. */
export function createReporter(releaseId: string, listener?: ProgressListener): ProgressReporter {
  return (progress) => {
    try {
      listener?.({ ...progress, release_id: releaseId });
    } catch {
      // The page has gone.
    }
  };
}

export function reportDone(report: ProgressReporter, message: string): void {
  report({ phase: 'install', percent: 100, message });
  report({ phase: 'done', percent: 100, message });
}

export function reportFailure(report: ProgressReporter, error: string) {
  report({ phase: 'error', percent: 100, message: error });
  return { ok: false as const, error };
}

/** The install reports no progress itself, so these steps follow the clock. Returns a stop function. */
export function startInstallPhaseTicker(report: ProgressReporter): () => void {
  const steps = [...installSteps];
  const tick = () => {
    const step = steps.shift();
    if (step) report({ phase: 'install', percent: step[0], message: step[1] });
    if (steps.length === 0) clearInterval(timer);
  };
  const timer = setInterval(tick, TICK_MS);
  tick();
  return () => clearInterval(timer);
}

export function clampPercent(value: number): number {
  return Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0;
}
