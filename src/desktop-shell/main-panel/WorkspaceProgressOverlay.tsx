import { trackPopup } from '@kivostrell/ui';
import { type BuildSession, useBuildProgress } from '../../store/build-progress.ts';
import { useT } from '../../store/translate.ts';
import { phaseLabel } from '../chat/progress/phase-label.ts';
import { ProgressBar } from '../ProgressBar.tsx';

/** The build session, if it concerns this app. */
export const useBuildOf = (appId: string): BuildSession | undefined =>
  useBuildProgress(({ sessions }) =>
    sessions.kivoagent?.appId === appId ? sessions.kivoagent : undefined,
  );

/** Floats over the bottom of an app's area while the agent builds or changes the app. */
export function WorkspaceProgressOverlay({ appId }: { appId: string }) {
  const t = useT();
  const build = useBuildOf(appId);
  if (!build || build.phase === 'idle' || build.phase === 'done') return null;
  const { phase, progressPct, scrollLog } = build;
  const isOwnText = phase === 'error' || phase === 'paused';
  const label = isOwnText ? t(`appPanel.${phase}`) : phaseLabel(build, t);
  const lastStep = scrollLog.at(-1)?.text;
  return (
    <div
      ref={trackPopup}
      className="pointer-events-none absolute inset-x-3 bottom-3 z-floating mx-auto flex max-w-md flex-col gap-1.5 rounded-xl border border-line-strong bg-raised px-3.5 py-2.5 text-xs"
    >
      {phase === 'error' ? (
        <p role="alert" className="text-danger-text">
          {label}
        </p>
      ) : (
        <>
          <div className="flex justify-between gap-3">
            <p role="status">{label}</p>
            <span className="text-muted tabular-nums">{Math.round(progressPct)}%</span>
          </div>
          <ProgressBar label={label} percent={progressPct} />
          {lastStep && <p className="truncate font-mono text-[11px] text-muted">{lastStep}</p>}
        </>
      )}
    </div>
  );
}
