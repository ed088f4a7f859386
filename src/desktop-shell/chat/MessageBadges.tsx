import type { ImageOmittedBadge as ImageOmitted } from '../../store/chat/message.ts';
import { useUIStore } from '../../store/ui/ui-store.ts';

/** The model didn't get some of the turn's pictures. */
export function ImageOmittedBadge({ badge }: { badge: ImageOmitted }) {
  return (
    <div className="message-badge" data-tone="warning">
      <span>⚠️</span>
      {buildImageOmittedLabel(badge)}
      <button
        type="button"
        className="badge-button"
        onClick={() => useUIStore.getState().openKivoAgentSettings()}
      >
        切换模型
      </button>
    </div>
  );
}

export function buildImageOmittedLabel({ omitted_count, model, reason }: ImageOmitted): string {
  const tail = reason === 'cron_blocked' ? '(后台任务已屏蔽图片)' : '(不支持视觉)';
  return `${omitted_count || 1} 张图未被 ${model || 'unknown'} 识别 ${tail}`;
}

/** The answer was cut off. */
export function PartialBadge() {
  return (
    <div className="message-badge italic">
      <span>⏸</span>本轮被中断
    </div>
  );
}
