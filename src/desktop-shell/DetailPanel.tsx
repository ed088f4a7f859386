import { type AgentState, useAgentStore } from '../store/agent-store.ts';
import { useT } from '../store/translate.ts';
import { useUIStore } from '../store/ui/ui-store.ts';
import { AgentTile } from './AgentTile.tsx';

const DETAIL_PANEL_WIDTH = 272;

/** The optional right-hand column, with the details of the selected agent. */
export function DetailPanel() {
  const t = useT();
  const isOpen = useUIStore((state) => state.detailPanelOpen);
  const agentId = useUIStore((state) => state.selectedAgentId);
  const agent = useAgentStore((state) => state.agents.find(({ id }) => id === agentId));
  if (!isOpen) return null;
  return (
    <aside
      aria-label={t('detailPanel.details')}
      style={{ width: DETAIL_PANEL_WIDTH }}
      className="shrink-0 overflow-y-auto border-l border-line bg-(--kivo-detail-bg)"
    >
      <h2 className="flex h-11 items-center border-b border-line px-5 text-xs font-semibold tracking-wider text-muted uppercase">
        {t('detailPanel.details')}
      </h2>
      {agent ? (
        <KivoDetail agent={agent} />
      ) : (
        <p className="p-5 text-center text-muted">{t('detailPanel.selectKivoForDetails')}</p>
      )}
    </aside>
  );
}

function KivoDetail({ agent }: { agent: AgentState & { kivoId?: string } }) {
  const t = useT();
  const rows = [
    [t('detailPanel.detailStatus'), agent.status],
    [t('detailPanel.detailPinned'), t(agent.pinned ? 'detailPanel.yes' : 'detailPanel.no')],
    [t('detailPanel.detailSource'), agent.kivoId ?? 'local'],
  ];
  return (
    <div className="flex flex-col gap-4 p-5 text-xs wrap-anywhere">
      <div className="flex items-center gap-3">
        <AgentTile color={agent.color} className="size-10" />
        <div>
          <p className="text-[15px] font-semibold">{agent.name}</p>
          <p className="text-muted">{agent.id}</p>
        </div>
      </div>
      <dl className="divide-y divide-line rounded-[10px] border border-line bg-card">
        {rows.map(([label, value]) => (
          <div key={label} className="flex justify-between gap-3 px-3 py-2">
            <dt className="text-muted">{label}</dt>
            <dd className="font-medium">{value}</dd>
          </div>
        ))}
      </dl>
      {agent.desc && <p className="leading-relaxed text-muted">{agent.desc}</p>}
    </div>
  );
}
