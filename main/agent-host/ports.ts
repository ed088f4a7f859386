import type { HostOwnedToolProvider } from '@kivostrell/agent-sdk/host';
import { definePorts } from '../core/ports.ts';

export const agentHostPorts = definePorts<{
  /** Tools that the desktop offers to app agents. Each provider is asked for every run. */
  toolProviders: readonly HostOwnedToolProvider[];
}>({ toolProviders: [] });
