import { Button } from '@kivostrell/ui';
import { ChevronRight, Lightbulb } from 'lucide-react';
import { useState } from 'react';

export function ThinkingBlock({ content }: { content: string }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="thinking">
      <Button
        tone="plain"
        className="thinking-button"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <ChevronRight className="size-3 transition-transform in-aria-expanded:rotate-90" />
        <Lightbulb className="size-3.5" />
        Thinking
      </Button>
      {isOpen && <div className="thinking-text">{content}</div>}
    </div>
  );
}
