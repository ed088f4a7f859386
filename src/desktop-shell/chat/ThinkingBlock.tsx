import { useState } from 'react';
import { Icon } from '../Icon.tsx';

export function ThinkingBlock({ content }: { content: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="thinking">
      <button
        type="button"
        className="thinking-button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Icon name="chevron" className="size-3 transition-transform in-aria-expanded:rotate-90" />💭
        Thinking
      </button>
      {isOpen && <div className="thinking-text">{content}</div>}
    </div>
  );
}
