// A model that writes one app, claims success whatever happened, and repairs only what it is told.
import type { ModelRequest, ModelTurn } from '../../testing/model-server.ts';
import type { Fault } from './faults.ts';
import type { Road } from './roads.ts';
import { filesOf, type Wish } from './wishes.ts';

export interface Trial {
  road: Road;
  wish: Wish;
  fault: Fault;
}

export class ScriptedAuthor {
  appId = '';
  isRepaired = false;
  /** What the desktop sent back although nothing was wrong, or without naming the fault. */
  readonly falseAlarms: string[] = [];
  readonly #trial: Trial;
  readonly #hubAddress: string;

  constructor(trial: Trial, hubAddress: string) {
    this.#trial = trial;
    this.#hubAddress = hubAddress;
  }

  answer({ body }: ModelRequest): ModelTurn {
    if (!body.tools?.length) {
      const isRouting = JSON.stringify(body).includes('confidence');
      return { text: isRouting ? '{"intent":"create_app","confidence":0.99}' : 'I will build it.' };
    }
    const { road, wish, fault } = this.#trial;
    const news = JSON.stringify(body.messages.at(-1).content);
    const isFirst = this.appId === '';
    this.appId ||= road.chooseAppId(news, `${wish.key}-${fault.key}`);
    const files = filesOf(wish, this.appId, this.#hubAddress);
    const isReport = !news.includes('"tool_result"');
    const hasClue = fault.isQuiet ? isReport : fault.clue?.test(news);
    if (isFirst) {
      if (fault.clue?.test(news)) throw new Error(`the clue to ${fault.key} is in every prompt`);
      return { ...this.#write(fault.spoil(files, wish)), truncated: fault.isCutOff };
    }
    if (hasClue && !this.isRepaired) {
      this.isRepaired = true;
      return this.#write(files);
    }
    if (isReport) this.falseAlarms.push(news.split('<request>').at(-1) ?? '');
    return this.#write({});
  }

  #write(files: Record<string, string>) {
    const { road } = this.#trial;
    const tools = Object.entries(files).map(([path, text]) => road.write(this.appId, path, text));
    return tools.length > 0 ? { tools } : { text: road.claimSuccess(this.appId) };
  }
}
