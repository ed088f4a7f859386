import { registerOnFirstUse } from '../ipc/registry.ts';

export function start(): void {
  registerOnFirstUse(['feedback'], async () =>
    (await import('./channels.ts')).registerFeedbackUploadIPC(),
  );
}
