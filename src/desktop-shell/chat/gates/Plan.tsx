import { Button } from '@kivostrell/ui';
import { ClipboardList } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { sendActionResponse } from '../../../bridge/action-response.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { focusComposer } from '../composer/focus.ts';
import { listOf, type PlanData } from './gate-data.ts';
import { useIsOpen } from './use-gate.ts';

const choices = [
  {
    decision: 'reject',
    name: 'gates.reject',
    done: 'gates.rejected',
    look: { className: 'border-danger-text text-danger-text' },
  },
  {
    decision: 'edit',
    name: 'gates.edit',
    done: 'gates.editRequested',
    look: { tone: 'secondary' },
  },
  {
    decision: 'approve',
    name: 'gates.approve',
    done: 'gates.approved',
    look: { tone: 'primary' },
  },
] as const;

/** A plan, with its three actions while it is the last message. */
export function Plan({ plan, messageId }: { plan: PlanData; messageId: string }) {
  const { planId, appId, agentId } = plan;
  const t = useT();
  // Recorded by message, because providers may reuse the call id that a plan is named after.
  const answer = useUIStore(({ respondedGates }) => respondedGates[messageId]);
  const isOpen = useIsOpen(messageId, agentId);
  if (answer) {
    return (
      <details className="text-xs text-muted">
        <summary className="cursor-pointer italic">{answer}</summary>
        <div className="mt-2 text-base text-primary">
          <PlanText plan={plan} />
        </div>
      </details>
    );
  }

  const decide = ({ decision, done }: (typeof choices)[number]) => {
    useUIStore.getState().markGateResponded(messageId, t(done));
    sendActionResponse({ planId, decision }, { appId, agentId });
    focusComposer();
  };
  return (
    <PlanText plan={plan}>
      {isOpen && (
        <div className="mt-4 flex justify-end gap-2 border-t border-line pt-3 text-[13px]">
          {choices.map((choice) => (
            <Button key={choice.decision} {...choice.look} onClick={() => decide(choice)}>
              {t(choice.name)}
            </Button>
          ))}
        </div>
      )}
    </PlanText>
  );
}

function PlanText({ plan, children }: { plan: PlanData; children?: ReactNode }) {
  const { title, summary, steps } = plan;
  const t = useT();
  const titleId = useId();
  return (
    <article
      aria-labelledby={titleId}
      className="max-w-[420px] rounded-[14px] border border-line bg-card p-4"
    >
      <p id={titleId} className="font-semibold wrap-anywhere">
        <ClipboardList className="mr-1.5 inline align-text-bottom" />
        {title || t('gates.planTitle')}
      </p>
      {summary && <p className="mt-1.5 wrap-anywhere text-muted">{summary}</p>}
      <ol className="mt-3 flex flex-col gap-2.5">
        {listOf(steps).map((step, position) => (
          <li key={step.id} className="flex gap-2.5">
            <span
              aria-hidden="true"
              className={`flex size-5.5 shrink-0 items-center justify-center rounded-full text-xs ${
                step.risk === 'high'
                  ? 'bg-danger-text/15 text-danger-text'
                  : 'bg-accent-text/15 text-accent-text'
              }`}
            >
              {position + 1}
            </span>
            <div className="min-w-0 wrap-anywhere">
              {step.title}
              {step.risk === 'high' && (
                <span
                  role="img"
                  aria-label={t('gates.highRisk')}
                  className="ml-1.5 inline-block size-1.5 rounded-full bg-danger align-middle"
                />
              )}
              {step.detail && <p className="text-xs text-muted">{step.detail}</p>}
            </div>
          </li>
        ))}
      </ol>
      {children}
    </article>
  );
}
