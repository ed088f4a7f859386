// What the agent is doing in a build, how far it is, and what it needs from the user.
import { cx } from '@kivostrell/ui';
import {
  CircleCheck,
  CircleX,
  DraftingCompass,
  FlaskConical,
  Hammer,
  Lightbulb,
  MessageCircle,
  Package,
  Pause,
  ScanSearch,
  Settings,
  Wrench,
} from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { type BuildSession, isTerminal } from '../../../store/build-session.ts';
import { useT } from '../../../store/translate.ts';
import { ProgressBar } from '../../ProgressBar.tsx';
import { PauseHandover } from './PauseHandover.tsx';
import { phaseLabel } from './phase-label.ts';

const phaseIcons = {
  exploring: Lightbulb,
  planning: DraftingCompass,
  coding: Hammer,
  validating: ScanSearch,
  fixing: Wrench,
  verifying: FlaskConical,
  paused: Pause,
  awaiting_input: MessageCircle,
  packaging: Package,
  installing: Settings,
  done: CircleCheck,
  error: CircleX,
};

export default function BuildProgressCard({ session }: { session: BuildSession }) {
  const t = useT();
  const { phase, elapsedSec, progressPct, errorMessage } = session;
  if (phase === 'idle') return null;
  const Icon = phaseIcons[phase];
  const label = phaseLabel(session, t);
  const lastLine = session.scrollLog.at(-1)?.text;
  return (
    <section aria-label={t('build.card')} className="progress-card">
      <div className={cx('flex items-center gap-2', phase === 'error' && 'text-danger-text')}>
        <Icon className={cx(phase === 'done' && 'text-done-text')} />
        <p role="status" className="flex-1 font-semibold">
          {label}
        </p>
        <span className="text-xs text-muted tabular-nums">
          {Math.floor(elapsedSec / 60)}:{String(elapsedSec % 60).padStart(2, '0')}
        </span>
      </div>
      {phase === 'done' && <div className="h-1 rounded-full bg-done opacity-60" />}
      {!isTerminal(session) && (
        <>
          <div className="grid grid-cols-[1fr_auto] items-center gap-3">
            <ProgressBar label={label} percent={progressPct} />
            <span className="text-xs text-muted tabular-nums">{Math.round(progressPct)}%</span>
          </div>
          {lastLine && <LogLine newest={lastLine} />}
        </>
      )}
      {phase === 'paused' && (
        <PauseHandover key={`${session.appId} ${session.startedAt}`} session={session} />
      )}
      {phase === 'awaiting_input' && <p className="text-xs text-muted">{t('build.answerBelow')}</p>}
      {phase === 'error' && errorMessage && (
        <p className="max-h-24 overflow-hidden rounded-lg bg-danger/8 px-3 py-2 text-xs wrap-anywhere text-danger-text">
          {errorMessage}
        </p>
      )}
    </section>
  );
}

const LINE_HOLD_MS = 800;

/** Holds each line long enough to be read, and skips those that came in the meantime. */
function LogLine({ newest }: { newest: string }) {
  const [shown, setShown] = useState(newest);
  const shownAt = useRef(Date.now());
  useEffect(() => {
    if (newest === shown) return;
    const show = () => {
      shownAt.current = Date.now();
      setShown(newest);
    };
    const timer = setTimeout(show, shownAt.current + LINE_HOLD_MS - Date.now());
    return () => clearTimeout(timer);
  }, [newest, shown]);
  return (
    <div className="overflow-hidden border-t border-line pt-2">
      <p
        key={shown}
        className="truncate font-mono text-[11px] leading-4 text-muted duration-350 motion-safe:transition starting:translate-y-2.5 starting:opacity-0"
      >
        {shown}
      </p>
    </div>
  );
}
