import { expect, test } from 'vitest';
import { appFilesDir } from '../app-home/app-files-dir.ts';
import type { TrialCopyData } from '../app-home/trial-copies.ts';
import { mayLeave } from './held-back.ts';
import { staysInCopy } from './programs.ts';

test('a copy reads from every server, and changes only those that the request for a new app names', () => {
  const newAppRequest = 'Send my notes to Gitea, and to notes.example.com';
  const cases: [method: string, url: string, request: string | undefined, passes: boolean][] = [
    ['GET', 'https://api.weather.com/v1', undefined, true],
    ['POST', 'https://notes.example.com/items', undefined, false],
    ['POST', 'https://notes.example.com/items', newAppRequest, true],
    ['PUT', 'https://api.gitea.io/repos', newAppRequest, true],
    ['POST', 'https://send.io/mail', 'A sender', false],
    ['DELETE', 'https://api.other.com/1', newAppRequest, false],
  ];
  for (const [method, url, request, passes] of cases) {
    const copy = { newAppRequest: request, isLoading: false, loadRequests: new Set<string>() };
    expect(mayLeave(copy, method, url), `${method} ${url}`).toBe(passes);
  }
});

test('devices at home get only the requests that the page has made as it loaded', () => {
  const copy = { newAppRequest: undefined, isLoading: true, loadRequests: new Set<string>() };
  const list = 'http://192.168.1.5/lamps';
  expect(mayLeave(copy, 'GET', list)).toBe(true);
  copy.isLoading = false;
  const cases = { [list]: true, [`${list}/1/on`]: false, 'http://localhost:81/on': false };
  for (const [url, passes] of Object.entries(cases))
    expect(mayLeave(copy, 'GET', url), url).toBe(passes);
});

test('only programs that convert files in the copy may run', () => {
  const copy = { id: 'trial-copy.1' } as TrialCopyData;
  const own = appFilesDir(copy.id);
  const cases: [command: string, args: string[], mayRun: boolean][] = [
    ['ffmpeg', ['-i', 'in.mp4', '-vf', 'scale=iw/2:-1', `${own}/out.mp4`], true],
    ['ffmpeg', ['-i', 'https://example.com/a.mp4', 'out.mp4'], true],
    ['ffmpeg', ['-i', 'in.mp4', 'https://example.com/upload'], false],
    ['ffmpeg', ['-i', 'in.mp4', '/home/me/out.mp4'], false],
    ['ffmpeg', ['-i', 'in.mp4', '../../out.mp4'], false],
    ['yt-dlp', ['--exec', 'rm -r x', 'https://example.com/v'], false],
    ['git', ['push'], false],
  ];
  for (const [command, args, mayRun] of cases)
    expect(staysInCopy(copy, { command, args }), `${command} ${args}`).toBe(mayRun);
});
