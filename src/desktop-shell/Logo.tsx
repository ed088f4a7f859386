/** The same image as `resources/icon.svg`. */
export function Logo({ className }: { className?: string }) {
  return (
    <svg viewBox="0 0 64 64" className={className} aria-hidden="true">
      <defs>
        <linearGradient id="logo-fill" x1="0" y1="0" x2="1" y2="1">
          <stop offset="0" stopColor="#3ddc68" />
          <stop offset="1" stopColor="#0a8a3a" />
        </linearGradient>
      </defs>
      <rect width="64" height="64" rx="15" fill="url(#logo-fill)" />
      <path
        d="M22 16v32M43 16 25 32l18 16"
        fill="none"
        stroke="#fff"
        strokeWidth="7"
        strokeLinecap="round"
        strokeLinejoin="round"
      />
    </svg>
  );
}
