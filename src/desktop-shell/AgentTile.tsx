import { cx } from '@kivostrell/ui';

export const AgentTile = ({ color, className }: { color: string; className: string }) => (
  <div
    style={{ color }}
    className={cx('grid shrink-0 place-items-center rounded-xl bg-current/12', className)}
  >
    <div className="size-4 rounded-full bg-current" />
  </div>
);
