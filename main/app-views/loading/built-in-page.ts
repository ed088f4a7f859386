import { escapeHtml } from '../../../contracts/escape-html.ts';

const styles = `
body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #0b0d10;
  color: #e8eaed; font: 14px/1.6 system-ui, sans-serif; text-align: center }
main { box-sizing: border-box; width: min(440px, 100% - 32px); padding: 32px; border-radius: 16px;
  background: #15181d; border: 1px solid #272b33; overflow-wrap: anywhere }
h1 { margin: 16px 0 8px; font-size: 18px }
p { margin: 8px 0; color: #b4b9c2 }
.note { font-size: 12px; color: #969ca8 }`;

/** The frame of the pages that stand in for an app's own: a centered card. */
export function buildBuiltInPage(page: {
  language: string;
  title: string;
  styles: string;
  body: string;
}): string {
  return `<!doctype html><html lang="${page.language}"><head><meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(page.title)}</title><style>${styles}${page.styles}</style></head>
<body><main>${page.body}</main></body></html>`;
}
