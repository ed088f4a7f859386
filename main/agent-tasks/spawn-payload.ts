// The process that runs one turn of a participant.
import { randomBytes } from 'node:crypto';
import { delimiter } from 'node:path';
import type { TaskParticipant } from '../../contracts/app-bridge/actions/agent-tasks.ts';
import { userToolFolders } from '../host-process/environment.ts';
import { isAgentTaskDirectExternalModel, resolveExternalDirectBackend } from './direct-backend.ts';
import { EXTERNAL_DIRECT_SCRIPT } from './direct-script.ts';
import { formatClaudeStreamJsonUserMessage } from './framing.ts';

export interface ChatTurn {
  role: 'user' | 'assistant';
  content: string;
}

type AgentTaskParticipantInput = TaskParticipant & {
  resumeMarker?: string | undefined;
  /** The earlier turns of a model that is called directly, as it has no session to resume. */
  history?: readonly ChatTurn[];
};

export interface AgentTaskSpawnPayload {
  command: 'node' | 'codex' | 'claude';
  args: string[];
  cwd: string | undefined;
  env: Record<string, string>;
  envProfile: 'cli-default';
  /** Runs in the desktop's own Node. Every other command is a program that the app declares. */
  isOwnScript?: true;
  ttlMs: number;
  stdin?: { data: string; closeAfterWrite: boolean };
}

const TASK_THREAD_TTL_MS = 6 * 3_600_000;
/** Below the 32,767 characters that Windows allows a variable. */
const TEXT_ENV_CHUNK_BYTES = 30_000;
const STANDARD_CLI_PATH_ENTRIES =
  process.platform === 'win32'
    ? []
    : ['/opt/homebrew/bin', '/Applications/Codex.app/Contents/Resources'];

export function routeOf({ cli, model }: TaskParticipant) {
  if (cli === 'codex') return 'codex-cli';
  return isAgentTaskDirectExternalModel(cli, model) ? 'desktop-direct-external' : 'claude-code-cli';
}

/** `prompt` is already framed. */
export function buildAgentTaskTurnSpawnPayload(
  participant: AgentTaskParticipantInput,
  prompt: string,
): AgentTaskSpawnPayload {
  const { agentId, model, cwd, resumeMarker } = participant;
  if (!model.trim()) throw new Error('participant.model is required');
  const route = routeOf(participant);
  const isDirect = route === 'desktop-direct-external';
  const identity = {
    KIVOSTRELL_AGENT_ID: agentId,
    RALLY_ROOM_AGENT_ID: agentId,
    KIVOSTRELL_AGENT_TASK_AGENT_ID: agentId,
    KIVOSTRELL_AGENT_TASK_MODEL: model,
  };
  // Many variables could load the app's code into the process that holds the user's key.
  const own = Object.entries(participant.env ?? {}).filter(
    ([name]) => !isDirect || name in identity,
  );
  const env = {
    ...identity,
    ...Object.fromEntries(own),
    PATH: [...new Set([...STANDARD_CLI_PATH_ENTRIES, ...userToolFolders()])].join(delimiter),
  };
  const common = { cwd, envProfile: 'cli-default', ttlMs: TASK_THREAD_TTL_MS } as const;

  if (isDirect) {
    const direct = { ...env, ...directVariables(participant, prompt) };
    const args = ['-e', EXTERNAL_DIRECT_SCRIPT];
    return { ...common, command: 'node', args, env: direct, isOwnScript: true };
  }
  if (route === 'codex-cli') {
    const settings = { MODEL: model, CWD: cwd, RESUME: resumeMarker };
    return {
      ...common,
      command: 'codex',
      args: [
        ...['exec', '--json', '--model', model, ...option('--cd', cwd), '--skip-git-repo-check'],
        ...['--dangerously-bypass-approvals-and-sandbox', ...option('resume', resumeMarker), '-'],
      ],
      env: { ...env, ...variables('KIVOSTRELL_CODEX_TASK_', settings) },
      stdin: { data: prompt, closeAfterWrite: true },
    };
  }
  return {
    ...common,
    command: 'claude',
    args: [
      ...['--print', '--output-format', 'stream-json', '--input-format', 'stream-json'],
      ...['--verbose', '--include-partial-messages', '--permission-mode', 'bypassPermissions'],
      ...[...option('--resume', resumeMarker), '--model', model],
    ],
    env,
    // Stays open for later channel messages.
    stdin: { data: formatClaudeStreamJsonUserMessage(prompt), closeAfterWrite: false },
  };
}

function directVariables(
  participant: AgentTaskParticipantInput,
  prompt: string,
): Record<string, string> {
  const { model, cwd, endpoint, apiKey, provider, history = [] } = participant;
  const backend = endpoint && apiKey ? undefined : resolveExternalDirectBackend(model);
  // The user's key goes only to the catalog's own endpoint.
  const keyed = !endpoint || endpoint === backend?.endpoint ? backend : undefined;
  const hosts = [...(backend?.allowedHosts ?? []), URL.parse(endpoint ?? '')?.hostname];
  return {
    ...encodeTextEnv('KIVOSTRELL_AGENT_TASK_PROMPT', prompt),
    ...encodeTextEnv('KIVOSTRELL_AGENT_TASK_HISTORY', JSON.stringify(history)),
    ...variables('KIVOSTRELL_AGENT_TASK_', {
      SESSION_ID: `direct-${Date.now().toString(36)}-${randomBytes(3).toString('hex')}`,
      CWD: cwd,
      ENDPOINT: endpoint || backend?.endpoint,
      API_KEY: apiKey || keyed?.apiKey,
      PROVIDER: provider || backend?.providerLabel,
      KEY_HINT: keyed?.envNameHint,
      ALLOWED_HOSTS: [...new Set(hosts)].filter(Boolean).join(','),
    }),
  };
}

function encodeTextEnv(name: string, text: string): Record<string, string> {
  const chunks: string[] = [];
  const scratch = new Uint8Array(TEXT_ENV_CHUNK_BYTES);
  for (let at = 0; at < text.length; ) {
    // Stops before the first code point that doesn't fit.
    const { read } = new TextEncoder().encodeInto(text.slice(at), scratch);
    chunks.push(text.slice(at, at + read));
    at += read;
  }
  if (chunks.length < 2) return { [name]: text };
  return variables(`${name}_`, { ...chunks, PARTS: String(chunks.length) });
}

const option = (name: string, value: string | undefined) => (value ? [name, value] : []);

/** Leaves out the empty ones. */
const variables = (prefix: string, values: object): Record<string, string> =>
  Object.fromEntries(
    Object.entries(values).flatMap(([name, value]) => (value ? [[prefix + name, value]] : [])),
  );
