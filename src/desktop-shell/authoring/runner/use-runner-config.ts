import { useEffect, useState } from 'react';
import type { AgentKind } from '../../../../contracts/authoring/server-routes.ts';
import { messageOf } from '../../../../contracts/message-of.ts';
import {
  onSidecarRefusal,
  startSidecar,
  stopSidecar,
} from '../../../model-config/provider-clients.ts';
import { t } from '../../../store/translate.ts';
import { useUIStore } from '../../../store/ui/ui-store.ts';
import { ensureClaudeCodeCliAvailable } from './agent-availability.ts';
import {
  type CreateRoute,
  type CreateRunnerConfig,
  needsSidecar,
  resolveCreateRunnerConfig,
} from './create-cli-routing.ts';
import { loadCreateRoute } from './load-create-route.ts';

interface Runner {
  config?: CreateRunnerConfig;
  error?: string;
  needsModel?: boolean;
  sidecarId?: string;
}

/** Holds a sidecar while the agent needs one. The route stays as it is during a run. */
export function useRunnerConfig(agent: AgentKind | undefined, isBusy: boolean): Runner {
  const route = useCreateRoute(agent, isBusy);
  const [runner, setRunner] = useState<Runner>({});
  useEffect(() => {
    if (route === undefined || !agent) return;
    if (!route) return setRunner({ needsModel: true });
    let isWanted = true;
    const opening = openRunner(route, agent);
    void opening.then((opened) => isWanted && setRunner(opened));
    return () => {
      isWanted = false;
      opening.then(async ({ sidecarId }) => sidecarId && stopSidecar(sidecarId)).catch(() => {});
    };
  }, [route, agent]);
  const refusal = useRefusal(runner.sidecarId, isBusy);
  return refusal ? { ...runner, error: refusal } : runner;
}

/** Says that the model has declined a request of this chat, until its next run begins. */
function useRefusal(sidecarId: string | undefined, isBusy: boolean): string | undefined {
  const [refusal, setRefusal] = useState<string>();
  useEffect(() => {
    if (!sidecarId || !isBusy) return;
    setRefusal(undefined);
    return onSidecarRefusal(({ sidecarId: refusedAt, model }) => {
      if (refusedAt === sidecarId) setRefusal(t('authoring.modelRefused', { model }));
    });
  }, [sidecarId, isBusy]);
  return sidecarId && refusal;
}

/** Undefined until it has been read. */
function useCreateRoute(agent: AgentKind | undefined, isBusy: boolean) {
  const [route, setRoute] = useState<CreateRoute | null>();
  // The model is chosen in the main chat or in the settings, so it is read again on coming back.
  const place = useUIStore((state) => `${state.selectedAppId} ${state.kivoAgentSettingsOpen}`);
  // A run keeps its route. But what was sent while the chat loaded still waits for the first one.
  const isFixed = isBusy && route !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: `place` only triggers the read
  useEffect(() => {
    if (!agent || isFixed) return;
    let isWanted = true;
    void loadCreateRoute(agent).then((next) => {
      if (isWanted) setRoute((old) => (JSON.stringify(old) === JSON.stringify(next) ? old : next));
    });
    return () => {
      isWanted = false;
    };
  }, [agent, isFixed, place]);
  return route;
}

async function openRunner(route: CreateRoute, agent: AgentKind): Promise<Runner> {
  if (agent === 'outside' && !(await ensureClaudeCodeCliAvailable())) {
    return { error: t('authoring.notStarted') };
  }
  if (!needsSidecar(route, agent)) return { config: resolveCreateRunnerConfig(route, agent) };
  try {
    const { sidecarId, url } = await startSidecar({
      upstreamBaseUrl: route.baseUrl || 'https://api.openai.com/v1',
      upstreamApiKey: route.apiKey,
      target: route.protocol,
      modelOverride: route.model,
      endpointPath: route.endpointPath || undefined,
    });
    return { sidecarId, config: resolveCreateRunnerConfig(route, agent, url) };
  } catch (error) {
    const text = t('authoring.sidecarFailed', { reason: messageOf(error) });
    return { config: resolveCreateRunnerConfig(route, agent), error: text };
  }
}
