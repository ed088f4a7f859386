import { useState } from 'react';
import { messageOf } from '../../../contracts/message-of.ts';

export type Action = ReturnType<typeof useAction>;

/** A dialog's latest request: which button is busy, and how it failed. */
export function useAction() {
  const [busy, setBusy] = useState<string>();
  const [error, setError] = useState('');
  async function run(name: string, work: () => Promise<unknown>): Promise<void> {
    setBusy(name);
    setError('');
    await work().catch((failure) => setError(messageOf(failure)));
    setBusy((current) => (current === name ? undefined : current));
  }
  return { busy, error, run };
}
