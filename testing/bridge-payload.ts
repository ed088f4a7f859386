import { DEVICE_PAYLOAD } from './device-payload.ts';

/** A payload that is valid for every action of the app bridge; add the required fields of a new one. */
export const BRIDGE_PAYLOAD = {
  ...{ sessionId: 's', snapshotId: 's', sourcePath: 'a' },
  ...{ key: 'k', value: 'v', sql: 'SELECT 1', path: 'a', content: '', url: 'https://example.com' },
  ...{ channel: 'c', data: '', title: 't', prompt: 'p', text: 't' },
  ...{ command: 'git', threadId: 't', daemonId: 'd' },
  ...{ message: 'm', type: 'udp4', responseMode: 'r', scheduleId: 's', toolName: 't', taskId: 't' },
  ...DEVICE_PAYLOAD,
  ...{ participants: [], participant: { agentId: 'a', cli: 'codex', model: 'm' } },
};
