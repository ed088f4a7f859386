// Renders diagrams in a worker: the library is large, and its first render takes many frames.
import mermaid, { type FontTable } from 'mermaid';
import { messageOf } from '../../../../contracts/message-of.ts';
// Made by `mermaid font-table` from the page's font, which a worker can't measure by itself.
import fontWidths from './inter-widths.json' with { type: 'json' };

export interface RenderRequest {
  id: string;
  code: string;
  isDark: boolean;
}

export type RenderReply = { id: string; svg: string } | { id: string; error: string };

const page = globalThis as unknown as Worker;
let isConfiguredDark: boolean | undefined;
// Renders run in sequence, because the theme is global state.
let queue = Promise.resolve();

page.onmessage = ({ data }: MessageEvent<RenderRequest>) => {
  queue = queue.then(async () => page.postMessage(await render(data)));
};

async function render({ id, code, isDark }: RenderRequest): Promise<RenderReply> {
  try {
    if (isDark !== isConfiguredDark) {
      isConfiguredDark = isDark;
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
