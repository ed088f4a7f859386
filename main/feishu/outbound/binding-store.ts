// Which chats have agreed to which apps' pushes. The only writer of its file.
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { BindingKey, ChannelBinding } from '@kivostrell/kivoagent/types';
import { atomicWrite } from '@kivostrell/node-kit/atomic-write';
import { parseJson } from '../../../contracts/markers/grammar.ts';
import { isRecord } from '../../../contracts/records.ts';
import { lazy } from '../../core/lazy.ts';
import { readTextIfThere } from '../../core/read-text.ts';
import { setAsideDamaged } from '../../core/state-file.ts';

export type ChannelBindingStore = ReturnType<typeof createChannelBindingStore>;

const bindingKeyStr = ({ appId, platformUserId, chatId }: BindingKey) =>
  `${appId}:${platformUserId}:${chatId}`;

/** While the file cannot be read, every operation fails: a write would erase all consents. */
export function createChannelBindingStore(filePath: string) {
  const { load } = lazy(async () => {
    const text = await readTextIfThere(filePath);
    const content = parseJson(text ?? '');
    if (typeof text === 'string' && !isRecord(content)) setAsideDamaged(filePath);
    const saved = isRecord(content) && isRecord(content.bindings) ? content.bindings : {};
    const entries = Object.entries(saved).filter(([, one]) => isRecord(one) && isRecord(one.key));
    return new Map(entries as [string, ChannelBinding][]);
  });
  let lastWrite: Promise<unknown> = Promise.resolve();

  function mutate(change: (bindings: Map<string, ChannelBinding>) => void): Promise<void> {
    const write = lastWrite.then(async () => {
      const bindings = await load();
      change(bindings);
      await mkdir(dirname(filePath), { recursive: true });
      const content = { version: 1, bindings: Object.fromEntries(bindings) };
      await atomicWrite(filePath, JSON.stringify(content, null, 2));
    });
    lastWrite = write.catch(() => {});
    return write;
  }

  const list = async () => [...(await load()).values()];

  return {
    list,
    /** The newest one, whichever member of the chat granted it. */
    findActivePush: async ({ appId, chatId }: Pick<BindingKey, 'appId' | 'chatId'>) =>
      (await list())
        .filter(
          ({ scope, key }) => scope === 'push' && key.appId === appId && key.chatId === chatId,
        )
        .sort((one, other) => Date.parse(other.grantedAt) - Date.parse(one.grantedAt))[0],
    put: (binding: ChannelBinding) => mutate((all) => all.set(bindingKeyStr(binding.key), binding)),
    remove: (key: BindingKey) => mutate((all) => all.delete(bindingKeyStr(key))),
  };
}
