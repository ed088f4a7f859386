// A team agent's persona, which an app saves for the bot. It decides which group messages address
// the bot. Its `owner` is only a partner to talk about, and grants no right to run the agent.
import { replaceFileSync } from '@kivostrell/node-kit/atomic-write';
import { isText, recordOf } from '../../contracts/records.ts';
import { getFeishuFile, readFeishuFile } from './config.ts';

export type FeishuTeamConfig = Record<string, unknown>;

interface Sender {
  senderOpenId?: string | undefined;
  senderName?: string | undefined;
}

const FILE_NAME = 'team-config.json';

export const readTeamConfig = (): FeishuTeamConfig | undefined => readFeishuFile(FILE_NAME);

/** If the config names no partner, the last of the recent senders becomes it. */
export function saveTeamConfig(config: FeishuTeamConfig, recentSenders: readonly Sender[]): void {
  replaceFileSync(getFeishuFile(FILE_NAME), JSON.stringify(withPartner(config, recentSenders)));
}

function withPartner(config: FeishuTeamConfig, recentSenders: readonly Sender[]): FeishuTeamConfig {
  const owner = recordOf(config.owner);
  const identity = recordOf(config.identity);
  const system = recordOf(config.system);
  const { senderOpenId: openId, senderName: name = '' } =
    recentSenders.findLast(
      ({ senderOpenId }) => senderOpenId && senderOpenId !== identity.botOpenId,
    ) ?? {};
  if (isText(owner.openId) || !openId) return config;

  const fillIn = (hint: unknown): unknown => {
    if (Array.isArray(hint)) return hint.map(fillIn);
    if (typeof hint !== 'string') return hint;
    return hint.replace(/固定伙伴：.*/g, (line) =>
      line.replace('待绑定确认', () => openId).replace('当前登录用户', () => name || openId),
    );
  };
  return {
    ...config,
    owner: { ...owner, openId, name },
    identity: {
      ...identity,
      ownerOpenId: openId,
      status: 'registered',
      verified: true,
      lookup: { ...recordOf(identity.lookup), byOwnerOpenId: `owner:${openId}` },
    },
    system: { ...system, contextHints: fillIn(system.contextHints) },
  };
}

/** The users whose mention addresses the bot in a group. If there are none, every message does. */
export function triggerOpenIdsOf(config: FeishuTeamConfig | undefined): string[] {
  const { botOpenId, ownerOpenId } = recordOf(config?.identity);
  return [botOpenId, recordOf(config?.owner).openId, ownerOpenId].filter(isText);
}

export function instructionsOf(config: FeishuTeamConfig | undefined): string | undefined {
  if (!config || config.enabled === false) return undefined;
  const { prompt, skill, contextHints } = recordOf(config.system);
  return [prompt, skill, contextHints].flat().filter(isText).join('\n\n') || undefined;
}
