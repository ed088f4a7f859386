import { Button } from '@kivostrell/ui';
import { TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { useT } from '../../../store/translate.ts';
import { type CardProps, parsePayload } from '../cards.ts';

interface WarningData {
  message?: string;
  category?: string;
  detail?: string;
}

export default function WarningCard({ data }: CardProps) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const warning = parsePayload<WarningData>(data);
  if (!warning) {
    return <p className="text-warn-text">{t('errorCard.unreadableWarning')}</p>;
  }
  const { message, category, detail } = warning;
  return (
    <div className="notice-card" data-tone="warning">
      <p className="notice-title">
        <TriangleAlert className="text-warn-text" />
        {message}
        {category && <span className="notice-category">{category}</span>}
      </p>
      {detail && (
        <Button
          tone="plain"
          className="text-xs text-warn-text"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {t(isOpen ? 'errorCard.hideDetails' : 'errorCard.showDetails')}
        </Button>
      )}
      {isOpen && <p className="notice-detail">{detail}</p>}
    </div>
  );
}
