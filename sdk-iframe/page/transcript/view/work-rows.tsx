import {
  Braces,
  Check,
  ChevronRight,
  Code,
  File,
  FileText,
  FolderTree,
  Globe,
  List,
  type LucideIcon,
  Pencil,
  Search,
  Terminal,
  TriangleAlert,
} from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { redactForDisplay } from '../../../../contracts/authoring/redact.ts';
import { ownValue } from '../../../../contracts/records.ts';
import { t } from '../../texts/catalog.ts';
import type { WorkRow } from '../rows/row.ts';

const maxContentLength = 10_000;

const icons: Record<string, LucideIcon> = {
  terminal: Terminal,
  file: File,
  'file-tree': FolderTree,
  document: FileText,
  search: Search,
  globe: Globe,
  edit: Pencil,
  braces: Braces,
  code: Code,
  list: List,
  check: Check,
  alert: TriangleAlert,
};

// Whole words only, so that the digits of a path or a version stay plain.
const numberPattern =
  /(?<!\S)(?:(\+?\d+(?:\.\d+)?k?)(?=\s+(?:行|字符|个章节|步操作|次|lines|characters|sections|more)(?!\S))|(\+\d+)(?!\S)|(-\d+)(?!\S))/g;

export function WorkLine({ row, devMode }: { row: WorkRow; devMode: boolean }) {
  const { title, detail, status, severity, iconName, content } = row;
  const line = (
    <>
      <WorkIcon name={iconName} />
      <span className="tool-text">
        <span className="tool-title">{redactForDisplay(title)}</span>
        {detail && <span> · {colorNumbers(redactForDisplay(detail))}</span>}
        {status === 'error' && <span> · {t('transcript.failed')}</span>}
      </span>
    </>
  );
  return (
    <div className="tool-row" data-status={status} data-severity={severity}>
      {content ? (
        <Expandable resetOn={status} renderContent={() => <Content text={content} />}>
          {line}
          <span className="shrink-0 text-xs">
            {t(devMode ? 'transcript.technicalDetails' : 'transcript.details')}
          </span>
        </Expandable>
      ) : (
        <div className="tool-line">{line}</div>
      )}
    </div>
  );
}

export function CollapsedLines({ rows, devMode }: { rows: WorkRow[]; devMode: boolean }) {
  const count = rows.length;
  const text = t(count === 1 ? 'transcript.collapsedStep' : 'transcript.collapsedSteps', { count });
  return (
    <div className="tool-row" data-severity="muted">
      <Expandable
        renderContent={() =>
          rows.map((row) => <WorkLine key={row.key} row={row} devMode={devMode} />)
        }
      >
        <WorkIcon name="list" />
        <span>{colorNumbers(text)}</span>
      </Expandable>
    </div>
  );
}

export function DevPanel({ events }: { events: readonly unknown[] }) {
  return (
    <div className="tool-row">
      <Expandable renderContent={() => <Content text={JSON.stringify(events, null, 2)} />}>
        <span className="tool-text">{t('transcript.devEvents', { count: events.length })}</span>
      </Expandable>
    </div>
  );
}

interface ExpandableProps {
  /** The section closes when this changes. */
  resetOn?: string;
  /** Only called while the section is open. */
  renderContent(): ReactNode;
  children: ReactNode;
}

function Expandable({ resetOn = '', renderContent, children }: ExpandableProps) {
  const [openedOn, setOpenedOn] = useState<string>();
  const isOpen = openedOn === resetOn;
  return (
    <details
      open={isOpen}
      onToggle={({ currentTarget }) => setOpenedOn(currentTarget.open ? resetOn : undefined)}
    >
      <summary className="tool-line">
        {children}
        <ChevronRight className="tool-caret" />
      </summary>
      {isOpen && renderContent()}
    </details>
  );
}

function Content({ text }: { text: string }) {
  // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
  return <pre tabIndex={0}>{trimLong(redactForDisplay(text))}</pre>;
}

const trimLong = (text: string) =>
  text.length > maxContentLength ? `${text.slice(0, maxContentLength)}…` : text;

function WorkIcon({ name }: { name: string | null }) {
  const Icon = ownValue(icons, name ?? '');
  return (
    <span className="tool-icon" data-icon={name}>
      {Icon ? <Icon /> : <span className="status-dot" />}
    </span>
  );
}

function colorNumbers(text: string): ReactNode[] {
  const parts: ReactNode[] = [];
  let end = 0;
  for (const match of text.matchAll(numberPattern)) {
    const [word, count, added] = match;
    const className = count ? 'num-count' : added ? 'num-add' : 'num-del';
    parts.push(
      text.slice(end, match.index),
      <span key={match.index} className={className}>
        {word}
      </span>,
    );
    end = match.index + word.length;
  }
  return [...parts, text.slice(end)];
}
