// The agent's current activity: the active tool, or a typing indicator.
import { Pause } from 'lucide-react';
import { type ToolUseEntry, useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useT } from '../../../store/translate.ts';
import type { Translate } from '../../../texts/catalog.ts';

const reading = ['📖', 'messages.toolReading'] as const;
const executing = ['⚡', 'messages.toolExecuting'] as const;
const searching = ['🔍', 'messages.toolSearching'] as const;
const writing = ['✏️', 'messages.toolWriting'] as const;
const anyTool = ['🔧', 'messages.toolGeneric'] as const;

const presentations = new Map(
  Object.entries({
    read: reading,
    read_file: reading,
    exec: executing,
    bash: executing,
    execute_code: executing,
    terminal: executing,
    grep: searching,
    glob: searching,
    search: searching,
    search_files: searching,
    write: writing,
    edit: writing,
    write_file: writing,
    edit_file: writing,
    notebook_edit: ['📓', 'messages.toolGeneric'] as const,
  }),
);

type ToolUse = Record<string, ToolUseEntry> | null;

export function ToolStatusIndicator({ tools }: { tools: ToolUse }) {
  const waitingCallId = useKivoAgentBridge((state) => state.activeGateId);
  const status = describeTools(tools, waitingCallId, useT());
  if (!status) return <TypingDots />;
  return (
    <div className="tool-status">
      <span>{status.icon}</span>
      <span className="pulsing truncate">{status.text}</span>
    </div>
  );
}

function describeTools(tools: ToolUse, waitingCallId: string | null, t: Translate) {
  const waiting = waitingCallId ? tools?.[waitingCallId] : undefined;
  if (waiting) {
    const target = waiting.detail || waiting.name;
    return {
      icon: <Pause className="size-3.5" />,
      text: t('messages.toolAwaitingApproval', { target }),
    };
  }
  const [first, ...others] = Object.values(tools ?? {});
  if (!first) return undefined;
  if (others.length > 0) {
    return { icon: '⚡', text: t('messages.toolMultiple', { count: others.length + 1 }) };
  }
  const target = first.detail || first.name;
  if (first.name === 'api_retry') return { icon: '↻', text: target };
  const [icon, text] = presentations.get(first.name.toLowerCase()) ?? anyTool;
  return { icon, text: t(text, { target }) };
}

function TypingDots() {
  return (
    <div className="tool-status">
      <span className="typing-dot" />
      <span className="typing-dot" />
      <span className="typing-dot" />
    </div>
  );
}
