// The agent's current activity: the active tool, or a typing indicator.
import { DOCUMENT_TOOLS } from '@kivostrell/kivoagent/documents/readers';
import { BookOpen, Notebook, Pause, Pencil, RotateCw, Search, Wrench, Zap } from 'lucide-react';
import type { Locale } from '../../../../contracts/texts/translator.ts';
import { type ToolUseEntry, useKivoAgentBridge } from '../../../store/bridge-store.ts';
import { useT } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import type { Translate } from '../../../texts/catalog.ts';
import { labelOfTool } from '../../../texts/tool-label.ts';

const reading = [BookOpen, 'messages.toolReading'] as const;
const executing = [Zap, 'messages.toolExecuting'] as const;
const searching = [Search, 'messages.toolSearching'] as const;
const writing = [Pencil, 'messages.toolWriting'] as const;
const anyTool = [Wrench, 'messages.toolGeneric'] as const;

const presentations = new Map(
  Object.entries({
    read: reading,
    read_file: reading,
    ...Object.fromEntries(DOCUMENT_TOOLS.map((name) => [name, reading])),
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
    notebook_edit: [Notebook, 'messages.toolGeneric'] as const,
  }),
);

type ToolUse = Record<string, ToolUseEntry> | null;

export function ToolStatusIndicator({ tools }: { tools: ToolUse }) {
  const gateId = useKivoAgentBridge((state) => state.activeGateId);
  const locale = useUIStore((state) => state.locale);
  const status = describeTools(tools, gateId, useT(), locale);
  if (!status) return <TypingDots />;
  return (
    <div className="tool-status">
      <status.Icon className="size-3.5" />
      <span className="pulsing truncate">{status.text}</span>
    </div>
  );
}

function describeTools(tools: ToolUse, gateId: string | null, t: Translate, locale: Locale) {
  const targetOf = ({ name, detail }: ToolUseEntry) =>
    // The icon of this row takes the place of the label's own.
    detail || labelOfTool(name, locale).replace(/^\p{Extended_Pictographic}\S* /u, '');
  const waiting = Object.values(tools ?? {}).find((tool) => tool.gateId === gateId);
  if (waiting) {
    const target = targetOf(waiting);
    return {
      Icon: Pause,
      text: t('messages.toolAwaitingApproval', { target }),
    };
  }
  const [first, ...others] = Object.values(tools ?? {});
  if (!first) return undefined;
  if (others.length > 0) {
    return { Icon: Zap, text: t('messages.toolMultiple', { count: others.length + 1 }) };
  }
  const target = targetOf(first);
  if (first.name === 'api_retry') return { Icon: RotateCw, text: target };
  const [Icon, text] = presentations.get(first.name.toLowerCase()) ?? anyTool;
  return { Icon, text: t(text, { target }) };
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
