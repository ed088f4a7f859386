import type { ProviderEntry } from '@kivostrell/model-catalog/types';
import { useState } from 'react';

/** The provider's logo, or its short name where there is none or it doesn't load. */
export function ProviderRowLogo({ provider, size }: { provider: ProviderEntry; size: number }) {
  const [hasFailed, setFailed] = useState(false);
  const { logo, color, shortName } = provider;
  if (logo?.url && !hasFailed) {
    return (
      <img
        src={logo.url}
        width={size}
        height={size}
        alt=""
        className="shrink-0"
        onError={() => setFailed(true)}
      />
    );
  }
  return (
    <span
      aria-hidden="true"
      className="flex shrink-0 items-center justify-center rounded-[5px] leading-none font-bold text-on-color"
      style={{ background: color, width: size, height: size, fontSize: size > 16 ? 10 : 9 }}
    >
      {shortName}
    </span>
  );
}
