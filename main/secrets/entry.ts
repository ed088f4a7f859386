export { registerSecretIPC as start } from './secret-channels.ts';
