import { Button } from '@kivostrell/ui';
import { GitMerge } from 'lucide-react';
import { useT } from '../../store/translate.ts';
import { useWaitingChange } from './use-waiting-change.ts';

/**
 * Outside its editor an app shows its stable copy, in which a fix may still be missing. It shows the
 * branch copy while an agent repairs what the main chat has just changed.
 */
export function WaitingChangeButton({ appId, onClick }: { appId: string; onClick(): void }) {
  const t = useT();
  const copies = useWaitingChange(appId);
  if (!copies) return null;
  const hint = t(copies.mode === 'main' ? 'branch.changeWaitingHint' : 'branch.changeShownHint');
  return (
    <Button size="sm" icon={GitMerge} title={hint} onClick={onClick}>
      {t('branch.changeWaiting')}
    </Button>
  );
}
