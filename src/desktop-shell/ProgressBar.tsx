export function ProgressBar({ label, percent }: { label: string; percent: number }) {
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={Math.round(percent)}
      className="h-1 overflow-hidden rounded-full bg-fill"
    >
      <div
        className="h-full rounded-full bg-accent duration-700 motion-safe:transition-[width]"
        style={{ width: `${percent}%` }}
      />
    </div>
  );
}
