// What the agent is doing right now: its tool, or three dots.
import type { ToolUseEntry } from '../../../bridge/bridge-store.ts';
import { useT } from '../../../store/ui/ui-store.ts';
import type { Translations } from '../../../texts/translations.ts';

const reading = ['📖', 'toolReading'] as const;
const executing = ['⚡', 'toolExecuting'] as const;
const searching = ['🔍', 'toolSearching'] as const;
const writing = ['✏️', 'toolWriting'] as const;
const anyTool = ['🔧', 'toolGeneric'] as const;

const presentations = new Map<string, readonly [icon: string, text: keyof Translations]>([
  ['read', reading],
  ['read_file', reading],
  ['exec', executing],
  ['bash', executing],
  ['execute_code', executing],
  ['terminal', executing],
  ['grep', searching],
  ['glob', searching],
  ['search', searching],
  ['search_files', searching],
  ['write', writing],
  ['edit', writing],
  ['write_file', writing],
  ['edit_file', writing],
  ['notebook_edit', ['📓', 'toolGeneric']],
]);

type ToolUse = Record<string, ToolUseEntry> | null;

export function ToolStatusIndicator({ tools }: { tools: ToolUse }) {
  const status = describeTools(tools, useT());
  if (!status) return <TypingDots />;
  return (
    <div className="tool-status">
      <span>{status.icon}</span>
      <span className="pulsing truncate">{status.text}</span>
    </div>
  );
}

function describeTools(tools: ToolUse, t: Translations) {
  const [first, ...others] = Object.values(tools ?? {});
  if (!first) return undefined;
  if (others.length > 0) {
    return { icon: '⚡', text: t.toolMultiple.replace('%d', `${others.length + 1}`) };
  }
  const about = first.detail || first.name;
  if (first.name === 'api_retry') return { icon: '↻', text: about };
  const [icon, text] = presentations.get(first.name.toLowerCase()) ?? anyTool;
  return { icon, text: t[text].replace('%s', () => about) };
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
