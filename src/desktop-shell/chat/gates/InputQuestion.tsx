import { Button } from '@kivostrell/ui';
import { useId } from 'react';
import { sendMessage } from '../../../bridge/send-message.ts';
import { MAIN_CHAT_BUCKET } from '../../../store/chat/message.ts';
import { focusComposer } from '../composer/focus.ts';
import { type InputData, listOf } from './gate-data.ts';
import { useIsOpen } from './use-gate.ts';

/** A question that the next message answers. Clicking a choice sends its label as that message. */
export function InputQuestion({ input, messageId }: { input: InputData; messageId: string }) {
  const { appId, agentId = MAIN_CHAT_BUCKET, title, description } = input;
  const titleId = useId();
  const isOpen = useIsOpen(messageId, agentId);
  const choices = isOpen ? listOf(input.choices) : [];
  return (
    <article
      aria-labelledby={titleId}
      className="max-w-[420px] rounded-[14px] border border-line bg-card p-4"
    >
      <p id={titleId} className="font-semibold wrap-anywhere">
        {title}
      </p>
      {description && (
        <p className="mt-1.5 wrap-anywhere whitespace-pre-wrap text-muted">{description}</p>
      )}
      {choices.length > 0 && (
        <div className="mt-3 flex flex-wrap gap-2">
          {choices.map(({ id, label }) => (
            <Button
              key={id}
              className="max-w-full rounded-2xl py-1.5 text-left text-[13px] font-normal"
              onClick={() => {
                void sendMessage(label, agentId, appId);
                focusComposer();
              }}
            >
              {label}
            </Button>
          ))}
        </div>
      )}
    </article>
  );
}
