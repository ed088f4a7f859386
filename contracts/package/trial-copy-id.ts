// A trial copy of an installed app runs under a temporary id.

const prefix = 'trial-copy.';

export const makeTrialCopyId = (unique: string) => prefix + unique;

export const isTrialCopyId = (id: unknown): id is string =>
  typeof id === 'string' && id.startsWith(prefix);
