import type {
  RuntimeInstallProgress,
  RuntimeInstallReply,
  RuntimeLanguage,
} from '../engine/runtime-install.ts';
import { call, on } from './rows.ts';

export interface CodeRuntimeCalls {
  /** A new request cancels the install that is running. */
  'kivoagent:runtime:install': (language: RuntimeLanguage) => RuntimeInstallReply;
}

export interface CodeRuntimePushes {
  'kivoagent:runtime:progress': { language: RuntimeLanguage; progress: RuntimeInstallProgress };
}

declare module './index.ts' {
  interface Calls extends CodeRuntimeCalls {}
  interface Pushes extends CodeRuntimePushes {}
}

export const codeRuntimeApi = {
  kivoagentRuntimeInstall: call('kivoagent:runtime:install'),
  kivoagentRuntimeOnProgress: on('kivoagent:runtime:progress'),
};
