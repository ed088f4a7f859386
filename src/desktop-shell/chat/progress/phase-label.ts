import type { BuildSession } from '../../../store/build-progress.ts';
import type { Translate } from '../../../texts/catalog.ts';

export function phaseLabel({ phase, op }: BuildSession, t: Translate): string {
  if (phase === 'idle') return '';
  if (phase === 'done') return t(op === 'create' ? 'build.doneCreate' : 'build.doneUpdate');
  const hasUpdateLabel = op === 'update' && (phase === 'exploring' || phase === 'coding');
  return t(hasUpdateLabel ? `buildPhase.${phase}Update` : `buildPhase.${phase}`);
}
