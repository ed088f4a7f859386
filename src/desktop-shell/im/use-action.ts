import { useState } from 'react';
import { describeFailure } from './describe-failure.ts';

export type Action = ReturnType<typeof useAction>;

/** A dialog's latest request: which button is busy, and how it failed. */
export function useAction() {
  const [busy, setBusy] = useState<string>();
  const [error, setError] = useState('');
  async function run(name: string, work: () => Promise<unknown>): Promise<void> {
    setBusy(name);
    setError('');
    await work().catch((failure) => setError(describeFailure(failure)));
    setBusy((current) => (current === name ? undefined : current));
  }
  return { busy, error, run };
}
