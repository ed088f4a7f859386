import { handle, handleFrom, handleOrReject } from '../../ipc/registry.ts';
import {
  ensureDeployed,
  readInstallableSkill,
  readSetupState,
  runDetectTools,
  runSetupAll,
} from './deploy-cli.ts';
import { installAgent, issueConfirmation } from './install-agent.ts';
import { detectClaudeCodeCli } from './outside-agent.ts';

export function registerCliDeployerIPC(): void {
  handleOrReject('cli:get-setup-state', readSetupState);
  handleOrReject('cli:detect-tools', runDetectTools);
  handleOrReject('cli:detect-claude-code', detectClaudeCodeCli);
  handle('cli:rerun-setup', async () => {
    await ensureDeployed();
    return { ok: true, data: await runSetupAll() };
  });
  handle('cli:get-skill-content', async () => {
    await ensureDeployed();
    return { ok: true, filename: 'kivoapp.md', content: await readInstallableSkill() };
  });
  handleOrReject('cli:install-claude-code-confirm', issueConfirmation);
  handleFrom('cli:install-claude-code', ['shell'], (caller, request) =>
    installAgent(request?.token, (line) =>
      caller.send('cli:install-progress', { tool: 'claude-code', line }),
    ),
  );
}
