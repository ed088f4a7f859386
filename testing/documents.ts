// Small Word documents, and an app that has one open.
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';

export const paragraph = (...runs: string[]) =>
  `<w:p>${runs.map((text) => `<w:r><w:t>${text}</w:t></w:r>`).join('')}</w:p>`;

export function buildDocx(body: string, moreParts: Record<string, string> = {}): Buffer {
  const parts = {
    '[Content_Types].xml': '<Types></Types>',
    'word/document.xml': `<w:document xmlns:w="w"><w:body>${body}<w:sectPr/></w:body></w:document>`,
    ...moreParts,
  };
  const entries = Object.entries(parts).map(([name, xml]) => [name, strToU8(xml)]);
  return Buffer.from(zipSync(Object.fromEntries(entries)));
}

export const readDocx = (bytes: Uint8Array): Record<string, string> =>
  Object.fromEntries(
    Object.entries(unzipSync(bytes)).map(([name, part]) => [name, strFromU8(part)]),
  );

/** The header of a GIF of 200 by 100 pixels. */
export const GIF_HEADER = Buffer.from('GIF89a\xc8\x00\x64\x00', 'latin1');

export const DOCUMENT_APP = {
  manifest: {
    name: 'Writer',
    capabilities: ['filesystem', 'microphone', 'network', 'local_network', 'host.memory.read'],
    agent: { enabled: true },
    exports: [
      { name: 'getCurrentDocumentSnapshot', kind: 'read' },
      { name: 'reloadActiveDocumentFromSource', kind: 'write' },
    ],
  },
  files: {
    'index.html': `<!doctype html><title>Writer</title>
<button>Open</button> <output>No document</output>
<script>
  const show = (opened) => {
    window.session = opened;
    document.querySelector('output').textContent = opened.name + ', version ' + opened.version;
  };
  document.querySelector('button').onclick = async () => {
    const { name, path } = await kivostrell.invoke('fs.bookmark.pick', {});
    show(await kivostrell.office.createSession({ name, sourcePath: path }));
  };
  const tools = {
    getCurrentDocumentSnapshot: () => ({ activeDocument: { originalPath: session.sourcePath } }),
    reloadActiveDocumentFromSource: async ({ sourcePath }) =>
      show(await kivostrell.office.replaceSessionFile(session.sessionId, sourcePath)),
  };
  addEventListener('kivo:agent:invoke-tool', async ({ detail }) =>
    detail.resolve({ ok: true, data: await tools[detail.name](detail.args) }));
</script>`,
  },
};
