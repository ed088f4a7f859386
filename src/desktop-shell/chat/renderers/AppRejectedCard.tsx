// Says what is still wrong with an app after its automatic repairs.
import { CircleX } from 'lucide-react';
import { useT } from '../../../store/translate.ts';
import { type CardProps, parsePayload } from '../cards.ts';

export default function AppRejectedCard({ data }: CardProps) {
  const t = useT();
  const { name, problems } = parsePayload<Record<string, unknown>>(data) ?? {};
  if (typeof name !== 'string' || !Array.isArray(problems)) return null;
  return (
    <div className="notice-card" data-tone="danger">
      <p className="notice-title">
        <CircleX className="text-danger-text" />
        {t('bridge.appRejected', { name })}
      </p>
      <ul className="flex flex-col gap-1 font-mono text-xs wrap-anywhere">
        {[...new Set(problems.map(String))].map((problem) => (
          <li key={problem}>{problem}</li>
        ))}
      </ul>
      <p className="text-muted">{t('bridge.appRejectedHint')}</p>
    </div>
  );
}
