import {
  type A2AParticipant,
  type A2ARegisteredParticipant,
  type A2AResolveResult,
  MAIN_PARTICIPANT,
} from '../../contracts/a2a/records.ts';

/** Who can take part: the main chat, and the apps as the shell last reported them. */
export class A2ARegistry {
  readonly #entries = new Map<string, A2ARegisteredParticipant>();

  constructor() {
    this.upsert({
      participant: MAIN_PARTICIPANT,
      aliases: ['main', '主聊天', '主 chat'],
      runtimeOwner: 'platform',
      mounted: true,
    });
  }

  upsert(entry: A2ARegisteredParticipant): void {
    const { displayName, appId = '' } = entry.participant;
    const aliases = [...new Set([...entry.aliases, displayName, appId])].filter(Boolean);
    this.#entries.set(keyOf(entry.participant), { ...entry, aliases });
  }

  replaceApps(apps: readonly A2ARegisteredParticipant[]): void {
    for (const key of this.#entries.keys()) if (key !== 'main') this.#entries.delete(key);
    for (const app of apps) this.upsert(app);
  }

  list(): A2ARegisteredParticipant[] {
    return [...this.#entries.values()];
  }

  find(participant: A2AParticipant): A2ARegisteredParticipant | undefined {
    return this.#entries.get(keyOf(participant));
  }

  resolveMention(target: string): A2AResolveResult {
    const wanted = normalizeAlias(target);
    if (!wanted) return { status: 'missing_target' };
    const matches = this.list().filter(({ aliases }) =>
      aliases.some((alias) => normalizeAlias(alias) === wanted),
    );
    const [match] = matches;
    const candidates = matches.map(({ participant }) => participant);
    if (!match) return { status: 'unsupported_target' };
    if (matches.length > 1) return { status: 'ambiguous_target', candidates };
    if (match.runtimeOwner === 'platform') return { status: 'ok', participant: match.participant };
    const status = match.runtimeOwner === 'none' ? 'unsupported_target' : 'no_platform_owner';
    return { status, candidates };
  }
}

const keyOf = ({ kind, appId, displayName }: A2AParticipant) =>
  kind === 'main' ? 'main' : `app:${appId ?? displayName}`;

const normalizeAlias = (alias: string) => alias.trim().replace(/^@/, '').toLowerCase();
