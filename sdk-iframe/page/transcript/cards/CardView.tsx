import { Component, type ComponentType } from 'react';
import { messageOf } from '../../../../contracts/message-of.ts';
import { ownValue } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import type { CardRow } from '../rows/row.ts';
import { AskCard } from './AskCard.tsx';
import { CredentialCard, DoneCard, ResumeCard } from './handoff-cards.tsx';
import { PendingCard } from './PendingCard.tsx';
import { PlanCard } from './PlanCard.tsx';
import type { CardProps } from './payload.ts';
import * as progress from './progress-cards.tsx';

/** A new type of card is a component and one line here. */
const cards: Record<string, ComponentType<CardProps>> = {
  kickoff: progress.KickoffCard,
  working: progress.WorkingCard,
  progress: progress.ProgressNotice,
  progress_notify: progress.ProgressNotice,
  wireframe: progress.WireframePreview,
  wireframe_preview: progress.WireframePreview,
  chat: progress.ChatMessage,
  chat_message: progress.ChatMessage,
  error: progress.FriendlyError,
  error_friendly: progress.FriendlyError,
  stuck: progress.StuckError,
  stuck_error: progress.StuckError,
  headsup: progress.HeadsUpCard,
  plan: PlanCard,
  ask: AskCard,
  credential: CredentialCard,
  fallback: progress.FallbackCard,
  done: DoneCard,
  resume: ResumeCard,
  pending: PendingCard,
  context: progress.ContextBar,
};

interface Props {
  row: CardRow;
}

interface State {
  signature: string;
  failure: string | null;
}

/** An error boundary: a card with a malformed payload must not take the transcript with it. */
export class CardView extends Component<Props, State> {
  override state: State = { signature: '', failure: null };

  static getDerivedStateFromProps({ row: { signature } }: Props, state: State): State {
    return signature === state.signature ? state : { signature, failure: null };
  }

  static getDerivedStateFromError(error: unknown): Partial<State> {
    return { failure: messageOf(error) };
  }

  override render() {
    const { key, cardType: type, payload, runId } = this.props.row;
    const { failure: message } = this.state;
    const Card = ownValue(cards, type);
    if (Card && message === null) return <Card cardId={key} runId={runId} payload={payload} />;
    return (
      <div className="card text-xs text-muted">
        {message === null ? t('cards.unknown', { type }) : t('cards.failed', { type, message })}
      </div>
    );
  }
}
