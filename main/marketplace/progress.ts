import type { MarketplaceInstallProgress } from '../../contracts/marketplace/records.ts';
import { createTranslator, defineTexts } from '../../contracts/texts/translator.ts';
import { readMainWindowLocale } from '../core/page-locale.ts';

const steps = defineTexts({
  download: { en: 'Downloading the app', zh: '正在下载应用包' },
  downloaded: { en: 'Downloaded', zh: '下载完成' },
  verify: { en: 'Verifying the package', zh: '正在校验安装包' },
  prepare: { en: 'Preparing the install', zh: '正在准备安装环境' },
  unpack: { en: 'Unpacking the app', zh: '正在解包应用' },
  write: { en: "Writing the app's files", zh: '正在写入应用文件' },
  register: { en: "Registering the app's capabilities", zh: '正在登记应用能力' },
  finish: { en: 'Finishing the install', zh: '正在完成安装' },
  almostDone: { en: 'Almost done', zh: '即将完成' },
  installed: { en: 'Installed', zh: '安装完成' },
  previewReady: { en: 'The incoming branch is ready to preview', zh: '待合并分支已准备预览' },
});
type Step = keyof typeof steps;

export type ProgressListener = (progress: MarketplaceInstallProgress) => void;
export type ProgressReporter = (
  progress: Omit<MarketplaceInstallProgress, 'release_id' | 'message'> &
    ({ step: Step } | { error: string }),
) => void;

const TICK_MS = 850;
const installSteps: [percent: number, Step][] = [
  [8, 'verify'],
  [22, 'prepare'],
  [38, 'unpack'],
  [56, 'write'],
  [74, 'register'],
  [88, 'finish'],
  [92, 'almostDone'],
];

/** A listener that fails is ignored: the caller gets the result anyway. */
export async function createReporter(
  releaseId: string,
  listener?: ProgressListener,
): Promise<ProgressReporter> {
  const locale = await readMainWindowLocale();
  const t = createTranslator({ steps }, () => locale);
  return (given) => {
    const { step, error, ...progress } = { step: undefined, error: '', ...given };
    const message = step ? t(`steps.${step}`) : error;
    try {
      listener?.({ ...progress, message, release_id: releaseId });
    } catch {
      // The page has gone.
    }
  };
}

export function reportDone(report: ProgressReporter, step: Step): void {
  report({ phase: 'install', percent: 100, step });
  report({ phase: 'done', percent: 100, step });
}

export function reportFailure(report: ProgressReporter, error: string) {
  report({ phase: 'error', percent: 100, error });
  return { ok: false as const, error };
}

/** The install reports no progress itself, so these steps follow the clock. Returns a stop function. */
export function startInstallPhaseTicker(report: ProgressReporter): () => void {
  const left = [...installSteps];
  const tick = () => {
    const [percent, step] = left.shift() ?? [];
    if (percent && step) report({ phase: 'install', percent, step });
    if (left.length === 0) clearInterval(timer);
  };
  const timer = setInterval(tick, TICK_MS);
  tick();
  return () => clearInterval(timer);
}

export function clampPercent(value: number): number {
  return Number.isFinite(value) ? Math.min(100, Math.max(0, Math.round(value))) : 0;
}
