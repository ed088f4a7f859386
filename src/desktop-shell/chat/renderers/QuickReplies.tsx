// Renders a numbered list as quick replies: a click puts the item into the composer's draft.
import { Button } from '@kivostrell/ui';
import { useChatStore } from '../../../store/chat/chat-store.ts';
import { focusComposer } from '../composer/focus.ts';

interface QuickReply {
  num: string;
  text: string;
}

export function QuickReplies({ items }: { items: QuickReply[] }) {
  return (
    <ol className="quick-replies">
      {items.map((item) => (
        <OptionItem key={item.num} {...item} />
      ))}
    </ol>
  );
}

function OptionItem({ num, text }: QuickReply) {
  const choose = () => {
    useChatStore.getState().setInputText(`${num}. ${text}`);
    focusComposer();
  };
  return (
    <li>
      <Button tone="plain" className="quick-reply" onClick={choose}>
        <span className="quick-reply-number">{num}.</span> <span>{text}</span>
      </Button>
    </li>
  );
}
