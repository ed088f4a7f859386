import { SquarePlus } from 'lucide-react';
import { lazy } from 'react';
import { type BuildPhase, isInProgress } from '../../store/build-session.ts';
import { useT } from '../../store/translate.ts';
import { normalizeColor } from '../app-icon/icon-color.ts';
import { PaneMessage } from '../PaneMessage.tsx';
import { useBuildOf, WorkspaceProgressOverlay } from './WorkspaceProgressOverlay.tsx';

const CreationCanvas = lazy(async () => ({
  default: (await import('../authoring/canvas/CreationCanvas.tsx')).CreationCanvas,
}));

/** The stage of the creation animation. */
function phaseToStage(phase: BuildPhase, percent: number) {
  if (phase === 'exploring' || phase === 'planning') return 'inception';
  return percent >= 82 ? 'reveal' : 'forming';
}

/** Stands in for an app that has no page yet. */
export function PendingCreationCanvas(props: { appId: string; appName: string; color?: string }) {
  const t = useT();
  const build = useBuildOf(props.appId);
  if (build && isInProgress(build)) {
    const { phase, progressPct } = build;
    return (
      <div className="relative min-h-0 flex-1">
        <CreationCanvas progress={progressPct} stage={phaseToStage(phase, progressPct)} />
      </div>
    );
  }
  const tile = (
    <div
      style={{ background: `linear-gradient(135deg, ${normalizeColor(props.color)}, #26BFA0)` }}
      className="grid size-18 place-items-center rounded-[20px] text-on-color"
    >
      <SquarePlus className="size-8" />
    </div>
  );
  return (
    <div className="relative flex min-h-0 flex-1">
      <PaneMessage
        tile={tile}
        title={props.appName}
        description={`${t('appPanel.creationHint')}←`}
      />
      <WorkspaceProgressOverlay appId={props.appId} />
    </div>
  );
}
