// A web site on loopback for tests of the built-in browser. `/` links to most of its pages.
//
//   /form     every kind of field, a React-controlled input (#nickname), a file input, a frame
//   /dialogs  alert, confirm and prompt; the answer appears in #answer
//   /login    signs in by form (any name, password "secret") or through a popup; /account tells who
//   /mailbox  shows a code, sends a mail by a form, and deletes all by a script
//   /slow?ms= answers late, /endless never finishes loading, /broken drops the connection
//   /status/N answers with that status; /headers echoes the request's headers
//   /download/NAME is a file with the text "contents of NAME"; ?ms= delays its end, ?broken cuts it
//   /get/NAME redirects to a page that starts this download by itself
//   /many?count= has that many buttons
//   /leave?to= leaves for that address by a link, a form, a popup or a script; /redirect?to= redirects
//   /greedy saves a file and opens a tab again and again, without a click
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { build } from 'esbuild';

export interface BrowserSite {
  /** `http://127.0.0.1:PORT` */
  url: string;
  /** The same server as another site: `http://localhost:PORT`. */
  otherUrl: string;
  /** What was posted to `/submit`. A file appears as `NAME: CONTENTS`. */
  submissions: Record<string, string>[];
  /** Method and address of every request. */
  requests: string[];
  close(): void;
}

const links = ['form', 'dialogs', 'login', 'account', 'slow?ms=3000', 'endless', 'broken'];

const pages: Record<string, (query: URLSearchParams, user?: string) => string> = {
  '/': () => `<title>Test site</title><h1>Test site</h1>
    <ul>${links.map((path) => `<li><a href="/${path}">${path}</a>`).join('')}
    <li><a href="/form" target="_blank">form in a new tab</a>
    <li><form method="post" action="/submit" enctype="multipart/form-data" target="_blank">
      <input type="hidden" name="name" value="Ada"><button>Send in a new tab</button></form>
    <li><a href="/download/report.txt">Download report</a>
    <li><a href="/download/notes.txt" target="_blank">Download in a new tab</a></ul>
    <p>See <a href="/account">here</a> for prices.</p>`,
  '/form': () => `<title>Form</title><h1>Form</h1>
    <form method="post" action="/submit" enctype="multipart/form-data">
      <p><label>Name <input id="name" name="name"></label>
      <p><label>Message <textarea id="message" name="message"></textarea></label>
      <p><label>Color <select id="color" name="color">
        <option value="red">Red<option value="green">Green</select></label>
      <p><label><input id="agree" name="agree" type="checkbox"> I agree</label>
      <p><label>Attachment <input id="attachment" name="attachment" type="file"></label>
      <div id="react"></div>
      <p><button>Send</button>
    </form>
    <iframe title="Frame" src="/frame"></iframe><script src="/react.js"></script>`,
  '/frame': () => '<title>Frame</title><label>Inside <input id="inside"></label>',
  '/dialogs': () => `<title>Dialogs</title>
    <button onclick="alert('Saved'); answer.value = 'alerted'">Alert</button>
    <button onclick="answer.value = confirm('Delete it?')">Confirm</button>
    <button onclick="answer.value = prompt('Your name?', 'Ada')">Prompt</button>
    <output id="answer"></output>`,
  '/login': () => `<title>Sign in</title><h1>Sign in</h1>
    <form method="post" action="/session">
      <label>User <input id="user" name="user"></label>
      <label>Password <input id="password" name="password" type="password"></label>
      <button>Sign in</button>
    </form>
    <p><button id="provider">Continue with Provider</button>
    <script>
      const provider = 'http://localhost:' + location.port;
      document.querySelector('#provider').onclick = () =>
        open(provider + '/oauth/authorize?token=abc', 'sign-in', 'width=500,height=500');
      onmessage = async ({ origin, data }) => {
        if (origin !== provider) return;
        await fetch('/session', { method: 'POST', body: new URLSearchParams(data) });
        location = '/account';
      };
    </script>`,
  '/oauth/authorize': () => `<title>Provider</title><h1>Provider</h1>
    <label>Account <input id="account" autofocus></label>
    <button onclick="opener.postMessage({ user: account.value, password: 'secret' }, '*'); window.close()">
      Allow</button>`,
  '/starting': (query) => `<title>Starting</title><h1>Your download starts</h1>
    <script>location = '/download/${query.get('name')}'</script>`,
  '/account': (_query, user) =>
    `<title>Account</title><h1>${user ? `Signed in as ${user}` : 'Signed out'}</h1>`,
  '/mailbox': () => `<title>Mailbox</title><p>Your code is 553871.</p>
    <form method="post" action="/submit"><textarea id="mail" name="mail"></textarea>
      <button>Send</button></form>
    <button onclick="fetch('/submit', { method: 'POST', body: new URLSearchParams({ mail: 'none' }) })">
      Delete all</button>`,
  '/leave': (query) => {
    const to = query.get('to');
    return `<title>Leave</title><a href="${to}">Link</a>
      <form method="post" action="${to}"><input id="field" name="name"><button>Form</button></form>
      <button onclick="window.open('${to}')">Popup</button>
      <button onclick="location = '${to}'">Script</button>`;
  },
  '/greedy': () => `<title>Greedy</title><button>Start</button><script>
      let count = 0;
      setInterval(() => {
        const link = document.createElement('a');
        link.download = 'greedy-' + ++count + '.txt';
        link.href = URL.createObjectURL(new Blob(['x']));
        link.click();
        open('/account');
      }, 100);
    </script>`,
  '/many': (query) => {
    const length = Number(query.get('count') ?? 5000);
    const buttons = Array.from({ length }, (_, index) => `<button>Item ${index}</button>`);
    return `<title>Many</title><main onclick="document.title = event.target.textContent">${buttons.join(' ')}</main>`;
  },
};

/** Its state appears in #nickname-state, and changes only through React's own change event. */
const reactInput = `
  import { createElement as h, useState } from 'react';
  import { createRoot } from 'react-dom/client';
  function Nickname() {
    const [value, setValue] = useState('');
    const onChange = (event) => setValue(event.target.value);
    const input = h('input', { id: 'nickname', name: 'nickname', value, onChange });
    return [h('label', null, 'Nickname ', input), h('output', { id: 'nickname-state' }, value)];
  }
  createRoot(document.querySelector('#react')).render(h(Nickname));`;

export async function startBrowserSite(): Promise<BrowserSite> {
  const submissions: BrowserSite['submissions'] = [];
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(`${request.method} ${request.url}`);
    answer(request, response, submissions).catch(() => response.destroy());
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  return {
    url: `http://127.0.0.1:${port}`,
    otherUrl: `http://localhost:${port}`,
    submissions,
    requests,
    close: () => server.close().closeAllConnections(),
  };
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  submissions: BrowserSite['submissions'],
): Promise<unknown> {
  const { pathname, searchParams } = new URL(request.url ?? '', 'http://site');
  const [, route, name = ''] = pathname.split('/');
  const afterDelay = (run: () => void) => setTimeout(run, Number(searchParams.get('ms'))).unref();
  const startPage = (status = 200) =>
    response.writeHead(status, { 'content-type': 'text/html; charset=utf-8' });
  const send = (html: string, status?: number) => startPage(status).end(`<!doctype html>${html}`);

  switch (route) {
    case 'slow':
      return afterDelay(() => send('<title>Slow</title><h1>Finally</h1>'));
    case 'endless':
      return startPage().write('<!doctype html><title>Endless</title><h1>Still loading</h1>');
    case 'broken':
      return response.destroy();
    case 'status':
      return send(`<title>Status ${name}</title><h1>Status ${name}</h1>`, Number(name));
    case 'headers':
      return send(`<title>Headers</title><pre>${JSON.stringify(request.headers)}</pre>`);
    case 'react.js':
      return response.writeHead(200, { 'content-type': 'text/javascript' }).end(await bundle());
    case 'download': {
      const text = `contents of ${name}`;
      response.writeHead(200, {
        'content-type': 'application/octet-stream',
        'content-disposition': `attachment; filename="${name}"`,
        'content-length': text.length,
      });
      response.write(text.slice(0, 8));
      const isBroken = searchParams.has('broken');
      return afterDelay(() => (isBroken ? response.destroy() : response.end(text.slice(8))));
    }
    case 'get':
      return response.writeHead(302, { location: `/starting?name=${name}` }).end();
    case 'redirect':
      return response.writeHead(302, { location: searchParams.get('to') ?? '/' }).end();
    case 'submit':
      submissions.push(await readForm(request));
      return send('<title>Thanks</title><h1>Thanks</h1>');
    case 'session': {
      const { user, password } = await readForm(request);
      if (password !== 'secret') return send('<h1>Wrong password</h1>', 401);
      const cookie = `user=${user}; Path=/; HttpOnly; Max-Age=86400`;
      return response.writeHead(303, { location: '/account', 'set-cookie': cookie }).end();
    }
  }
  const user = /\buser=(\w+)/.exec(request.headers.cookie ?? '')?.[1];
  const page = pages[pathname]?.(searchParams, user);
  return page ? send(page) : send('<h1>Not found</h1>', 404);
}

async function readForm(request: IncomingMessage): Promise<Record<string, string>> {
  const headers = { 'content-type': request.headers['content-type'] ?? '' };
  const form = await new Response(Buffer.concat(await request.toArray()), { headers }).formData();
  const fields: Record<string, string> = {};
  for (const [name, value] of form) {
    if (typeof value === 'string') fields[name] = value;
    else if (value.name) fields[name] = `${value.name}: ${await value.text()}`;
  }
  return fields;
}

async function bundle(): Promise<string | undefined> {
  const { outputFiles } = await build({
    stdin: { contents: reactInput, resolveDir: import.meta.dirname },
    define: { 'process.env.NODE_ENV': '"production"' },
    bundle: true,
    write: false,
  });
  return outputFiles[0]?.text;
}
