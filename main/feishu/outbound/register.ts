import { registerOutboundChannel } from '@kivostrell/kivoagent/outbound';
import { getFeishuFile } from '../config.ts';
import { getClient } from '../current-bot.ts';
import { setCardActionHandler } from '../lark/ws-adapter.ts';
import { createChannelBindingStore } from './binding-store.ts';
import { FeishuOutboundChannel } from './channel.ts';

/** Call it once: only the channel that has sent a card accepts the click on it. */
export function registerFeishuOutboundChannel(): FeishuOutboundChannel {
  const bindingStore = createChannelBindingStore(getFeishuFile('push-bindings.json'));
  const channel = new FeishuOutboundChannel({ getClient, bindingStore });
  setCardActionHandler(async (event) => {
    if (await channel.finalizeBindingFromCardAction(event)) {
      console.log('[feishu-outbound] binding confirmation card-action finalized');
    }
  });
  registerOutboundChannel(channel);
  return channel;
}
