import { a2aActions } from '../../../contracts/app-bridge/actions/a2a.ts';
import type { ActionPayload } from '../../../contracts/app-bridge/actions.ts';
import { BridgeError } from '../../../contracts/app-bridge/errors.ts';
import { RateLimit } from '../../core/rate-limit.ts';
import { defineFamily } from '../family.ts';

const sends = new RateLimit(10, 60_000);
const loadMessages = async () => (await import('../../a2a/app-messages.ts')).getAppMessages();

export const a2aFamily = defineFamily(a2aActions, {
  async 'a2a.sendToMain'(input, { appId, frame }) {
    checkSizes(input);
    if (!sends.allows(appId)) throw new BridgeError('RATE_LIMITED', 'At most 10 messages a minute');
    const messages = await loadMessages();
    messages.subscribe(appId, frame);
    return messages.sendToMain(appId, input);
  },
  async 'a2a.subscribe'(_payload, { appId, frame }) {
    (await loadMessages()).subscribe(appId, frame);
    return { ok: true as const };
  },
});

function checkSizes(input: ActionPayload<'a2a.sendToMain'>): void {
  const fields = [
    ['text', input.text, 8192],
    ['displayText', input.displayText, 2048],
    ['contextText', input.contextText, 32_768],
    ['clientMessageId', input.clientMessageId, 128],
    ['idempotencyKey', input.idempotencyKey, 256],
    ['scope.kind', input.scope?.kind, 64],
    ['scope.id', input.scope?.id, 128],
  ] as const;
  for (const [field, value, maxBytes] of fields) {
    if (Buffer.byteLength(value ?? '') <= maxBytes) continue;
    throw new BridgeError('PAYLOAD_TOO_LARGE', `${field} exceeds ${maxBytes} bytes`);
  }
}
