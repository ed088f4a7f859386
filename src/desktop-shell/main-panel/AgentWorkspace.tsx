import { type JsonSpecNode, useAgentStore } from '../../store/agent-store.ts';
import { useT } from '../../store/translate.ts';
import { AgentTile } from '../AgentTile.tsx';
import { PaneMessage } from '../PaneMessage.tsx';

/** The pane of an agent other than the main chat's. */
export function AgentWorkspace({ agentId }: { agentId: string }) {
  const t = useT();
  const agent = useAgentStore((state) => state.agents.find(({ id }) => id === agentId));
  const workspace = useAgentStore((state) => state.workspaces[agentId]);
  if (workspace) {
    return (
      <div className="overflow-y-auto p-6">
        <SpecRenderer node={workspace} />
      </div>
    );
  }
  return (
    <PaneMessage
      tile={agent && <AgentTile color={agent.color} className="size-14" />}
      title={agent?.name ?? agentId}
      description={[agent?.desc, t('appPanel.noWorkspaceLoaded')].filter(Boolean).join('\n')}
    />
  );
}

/** A node shows its `title` and `text`, then its children: side by side in a `row`, else stacked. */
function SpecRenderer({ node: { type, props = {}, children = [] } }: { node: JsonSpecNode }) {
  return (
    <div className={type === 'row' ? 'flex flex-wrap gap-4' : 'flex flex-col gap-2'}>
      {typeof props.title === 'string' && <p className="font-semibold">{props.title}</p>}
      {typeof props.text === 'string' && <p className="whitespace-pre-line">{props.text}</p>}
      {children.map((child, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: nodes have no ids and hold no state
        <SpecRenderer key={index} node={child} />
      ))}
    </div>
  );
}
