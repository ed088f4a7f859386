import { IconButton } from '@kivostrell/ui';
import { MessageCircle } from 'lucide-react';
import type { Ref } from 'react';
import { useT } from '../../store/translate.ts';

export function AgentButton(props: {
  ref: Ref<HTMLButtonElement>;
  isOpen: boolean;
  onClick(): void;
}) {
  const t = useT();
  return (
    <IconButton
      ref={props.ref}
      icon={MessageCircle}
      label={t('appAgent.open')}
      aria-expanded={props.isOpen}
      data-a2a-app-agent-fab-shell="true"
      className="aria-expanded:bg-hover aria-expanded:text-primary"
      onClick={props.onClick}
    />
  );
}
