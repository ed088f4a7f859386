import {
  AGENT_TOOLS,
  BASELINE_CAPABILITIES,
  CAPABILITIES_SCHEMA_VERSION,
  type CapabilitiesManifest,
} from '../../../../contracts/authoring/capabilities.ts';
import { CLI_VERSION } from '../../../../contracts/authoring/commands.ts';
import { commands, type Run } from '../command-table.ts';

export const capabilities: Run = async () => {
  const described = Object.entries(commands).map(([name, command]) => {
    const { summary, positionals = [], options = {} } = command;
    return [name, { summary, positionals, options }];
  });
  const builtIn = {
    cliId: 'kivostrell:coding-agent',
    version: CLI_VERSION,
    capabilities: { stream: true, resume: true, tools: true },
    auth: { kind: 'model_route', env: 'KIVO_AGENT_ROUTE' },
    tools: AGENT_TOOLS,
    install: { kind: 'built_in' },
  };
  const data: CapabilitiesManifest = {
    schema_version: CAPABILITIES_SCHEMA_VERSION,
    kivostrell_cli: { version: CLI_VERSION, commands: Object.fromEntries(described) },
    clis: [builtIn, ...BASELINE_CAPABILITIES.clis],
  };
  return { data };
};
