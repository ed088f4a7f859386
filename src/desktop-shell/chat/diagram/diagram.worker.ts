// Draws diagrams beside the page: the renderer is big, and its first drawing takes many frames.
import mermaid from 'mermaid';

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
      const theme = isDark ? 'dark' : 'default';
      mermaid.initialize({ theme, securityLevel: 'strict', fontFamily: 'inherit' });
    }
    const { svg } = await mermaid.render(id, code);
    return { id, svg };
  } catch (failure) {
    return { id, error: failure instanceof Error ? failure.message : String(failure) };
  }
}
