import { resolveProxy } from '@kivostrell/desktop-runtime/proxy';
import { setSystemProxyOverride } from '@kivostrell/kivoagent/model/proxy';
import { createProxyResolver } from '@kivostrell/kivoagent/model/system-proxy';

/** For the processes beside the desktop: they read the settings that the desktop's session follows. */
export const followSystemProxy = (): void =>
  setSystemProxyOverride(createProxyResolver(resolveProxy));
