import { agentInspectorActions } from '../../../contracts/app-bridge/actions/agent-inspector.ts';
import { handleMemoryList, handleMemoryRead } from '../../agent-inspector/memory/files.ts';
import { handleMemoryQuerySql } from '../../agent-inspector/memory/query.ts';
import { handleMemorySearch } from '../../agent-inspector/memory/search.ts';
import { lazy } from '../../core/lazy.ts';
import { getKivoAgentEngine } from '../../engine-bridge/engine-bridge.ts';
import { defineFamily } from '../family.ts';

const liveSnapshot = lazy(() => import('../../agent-inspector/console/live-snapshot.ts'));

export const agentInspectorFamily = defineFamily(agentInspectorActions, {
  'bridge.memory.list': ({ subPath }) => handleMemoryList(subPath),
  'bridge.memory.read': ({ subPath }) => handleMemoryRead(subPath),
  'bridge.memory.querySql': ({ table, opts }) => handleMemoryQuerySql(table, opts),
  'bridge.memory.search': ({ query, opts }) =>
    handleMemorySearch(query, opts, getKivoAgentEngine()),
  'agent.console.snapshot': async () => (await liveSnapshot.load()).takeConsoleSnapshot(),
});
