// Draws diagrams beside the page: the renderer is big, and its first drawing takes many frames.
import mermaid, { type FontTable } from 'mermaid';
import { messageOf } from '../../../../contracts/message-of.ts';
// Made by `mermaid font-table` from the page's font, which a worker can't measure by itself.
import fontWidths from './inter-widths.json' with { type: 'json' };

export interface DrawRequest {
  id: string;
  code: string;
  isDark: boolean;
}

export type DrawReply = { id: string; svg: string } | { id: string; error: string };

const page = globalThis as unknown as Worker;
let isDrawnDark: boolean | undefined;
// One drawing after the other: the theme holds for all of them.
let work = Promise.resolve();

page.onmessage = ({ data }: MessageEvent<DrawRequest>) => {
  work = work.then(async () => page.postMessage(await draw(data)));
};

async function draw({ id, code, isDark }: DrawRequest): Promise<DrawReply> {
  try {
    if (isDark !== isDrawnDark) {
      isDrawnDark = isDark;
      mermaid.initialize({
        theme: isDark ? 'dark' : 'default',
        securityLevel: 'strict',
        fontFamily: 'inherit',
        deterministic: true,
        fontTables: [fontWidths as FontTable],
      });
    }
    const { svg } = await mermaid.render(id, code);
    return { id, svg };
  } catch (failure) {
    return { id, error: messageOf(failure) };
  }
}
