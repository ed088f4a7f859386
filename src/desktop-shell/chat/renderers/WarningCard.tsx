import { useState } from 'react';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { type CardProps, parsePayload } from '../cards.ts';

interface WarningData {
  message?: string;
  category?: string;
  detail?: string;
}

export default function WarningCard({ data }: CardProps) {
  const isChinese = useUIStore((state) => state.locale === 'zh');
  const [isOpen, setOpen] = useState(false);
  const warning = parsePayload<WarningData>(data);
  if (!warning) {
    return (
      <p className="text-warn-text">
        {isChinese ? '解析警告失败' : 'Failed to parse warning data'}
      </p>
    );
  }
  const { message, category, detail } = warning;
  const more = isChinese ? '▼ 详情' : '▼ Details';
  const less = isChinese ? '▲ 收起' : '▲ Less';
  return (
    <div className="notice-card" data-tone="warning">
      <p className="notice-title">
        <span aria-hidden="true">⚠️</span>
        {message}
        {category && <span className="notice-category">{category}</span>}
      </p>
      {detail && (
        <button
          type="button"
          className="notice-toggle"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
        >
          {isOpen ? less : more}
        </button>
      )}
      {isOpen && <p className="notice-detail">{detail}</p>}
    </div>
  );
}
