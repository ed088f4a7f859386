import { cx } from '@kivostrell/ui';
import { SquarePlus } from 'lucide-react';
import type { BuildPhase } from '../../store/build-progress.ts';
import { useT } from '../../store/translate.ts';
import { normalizeColor } from '../app-icon/icon-color.ts';
import { PaneMessage } from '../PaneMessage.tsx';
import { useBuildOf, WorkspaceProgressOverlay } from './WorkspaceProgressOverlay.tsx';

/** The stage of the creation animation. */
export function phaseToStage(phase: BuildPhase, percent: number) {
  if (phase === 'exploring' || phase === 'planning') return 'inception';
  return percent >= 82 ? 'reveal' : 'forming';
}

/** Stands in for an app that has no page yet. */
export function PendingCreationCanvas(props: { appId: string; appName: string; color?: string }) {
  const t = useT();
  const build = useBuildOf(props.appId);
  const isRunning = build && !['idle', 'done', 'error'].includes(build.phase);
  const tile = (
    <div
      data-stage={isRunning ? phaseToStage(build.phase, build.progressPct) : undefined}
      style={{ background: `linear-gradient(135deg, ${normalizeColor(props.color)}, #26BFA0)` }}
      className={cx(
        'grid size-18 place-items-center rounded-[20px] text-on-color transition-transform duration-700',
        'data-stage:motion-safe:animate-pulse data-[stage=inception]:scale-85 data-[stage=reveal]:scale-110',
      )}
    >
      <SquarePlus className="size-8" />
    </div>
  );
  return (
    <div className="relative flex min-h-0 flex-1">
      <PaneMessage
        tile={tile}
        title={props.appName}
        description={!isRunning && `${t('appPanel.creationHint')}←`}
      />
      <WorkspaceProgressOverlay appId={props.appId} />
    </div>
  );
}
