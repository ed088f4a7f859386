// biome-ignore-all lint/suspicious/noTemplateCurlyInString: the cases are shell commands
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { type CommandScope, judgeCommandLine, judgeProgram } from './command-policy.ts';

const home = mkdtempSync(join(tmpdir(), 'policy-'));
for (const name of ['HOME', 'USERPROFILE']) vi.stubEnv(name, home);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});
const workdir = join(home, 'agent/chat');
for (const path of [
  'agent/chat/a.txt',
  'agent/chat/list.txt',
  'agent/apps/tea/app.js',
  'x/a.txt',
  'options/--expression=1e sh a.txt',
  'proj/src/a.js',
]) {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), 'x');
}
const place = {
  workdir,
  ownFolders: [workdir, join(home, 'agent/apps')],
  userFiles: [join(workdir, 'list.txt')],
  startedAt: Infinity,
};
const chat: CommandScope = { isChat: true, place };
const verdictOf = (line: string, scope = chat) => judgeCommandLine(line, scope).kind;

test('a chat asks before a command that may remove or overwrite something outside its folders', () => {
  const unasked = [
    'rm -f *.csv; cat list.txt >> a.txt; rm a.txt; mv b c; echo x > a.txt; npm install && node -e "fetch(\'/api/x\')"',
    "cat > run.sh <<'EOF'\n#!/bin/sh\nrm -rf dist ~/x\nEOF",
    'for f in *.png; do convert "$f" "out/$f"; done',
    'if [ -f ~/x/a.txt ]; then node a.js; fi',
    `sed -i s/a/b/ ${home}/agent/apps/tea/app.js`,
    'cat ~/x/a.txt; ls ~ | head; grep -rn "a\\|b" ~/proj | wc -l; git -C ~/proj log --oneline',
    'find ~/x -name "*.txt" | xargs cat > all.txt 2>/dev/null',
    'cp ~/x/a.txt . && cp a.txt ~/x/new.txt && cp -r ~/proj copy',
    'bash -lc "cd ~/proj && git status; cat ~/x/a.txt"',
    'cd ~/proj && npm test; echo x >> ~/x/a.txt',
    'mogrify -path small -resize 50% ~/x/*.txt',
    'cd ~/x && for f in *.txt; do cp "$f" ../proj/; done; mv a.txt b.txt',
    "python3 -c \"print(open(Path.home() / 'x' / 'a.txt').read())\"",
    'cd ~/x && for f in *.txt; do mv -nv "$f" "${f:0:4}/"; done; cp -n ~/proj/src/a.js a.txt',
    'find ~/x -name "*.txt" | while read -r f; do mv -n "$f" "$(dirname "$f")/b-$(basename "$f")"; done',
  ];
  const asked = [
    'rm ~/x/*',
    'find ~/x -type f -exec rm {} +',
    'find ~/x -type f -exec cat {} + -exec rm {} +',
    'find ~/x -type f | xargs rm',
    'ls ~/x/* | while read f; do rm "$f"; done',
    'F=~/x/a.txt; rm $F',
    'mv ~/x/a.txt .',
    'mv -n ~/x/a.txt .',
    'cp -nf a.txt ~/x/a.txt',
    'cd ~/x && for f in *.txt; do mv "$f" "${f:0:4}"; done',
    'cp a.txt ~/x',
    'cp a.txt "$HOME/x/a.txt"',
    'echo x > ~/x/a.txt',
    'cd ~/x && rm a.txt',
    'rm ../../x/a.txt',
    'bash -c "rm ~/x/a.txt"',
    'bash -c "cd; rm x/a.txt"',
    'bash -c \'rm "$1"\' _ ~/x/a.txt',
    'sed -i s/a/b/ ~/x/a.txt',
    'cd ~/x && mogrify -resize 50% *.txt',
    'magick mogrify -resize 50% ~/x/*.txt',
    'rm list.txt',
    'rm -f *.txt',
    'echo x > list.txt',
  ];
  expect(unasked.filter((line) => verdictOf(line) !== 'allow')).toEqual([]);
  expect(asked.filter((line) => verdictOf(line) !== 'ask')).toEqual([]);

  expect(judgeProgram(['rm', '-r', 'src'], chat).kind).toBe('allow');
  expect(judgeProgram(['rm', '-r', join(home, 'x')], chat).kind).toBe('ask');
  expect(judgeProgram(['find', join(home, 'x'), '-delete'], chat).kind).toBe('ask');
  const verdict = judgeCommandLine('rm ~/x/a.txt', chat);
  expect(verdict).toMatchObject({
    kind: 'ask',
    reason: expect.stringContaining(join('x', 'a.txt')),
  });
  // What the user has allowed is not asked again, and what the agent has made is its own.
  const later = { ...chat, allowedWrites: verdict.kind === 'ask' ? verdict.writes : [] };
  expect(['rm ~/x/a.txt', 'mv ~/x/a.txt b'].map((line) => verdictOf(line, later))).toEqual([
    'allow',
    'ask',
  ]);
  expect(verdictOf('rm ~/x/a.txt', { ...chat, place: { ...place, startedAt: 0 } })).toBe('allow');
});

test('after a refusal, only what reads runs unasked', () => {
  for (const isChat of [true, false]) {
    const scope = { isChat, place, hasRefused: true };
    const others = [
      "sed -n 1p '--expression=1e rm a.txt' b.txt",
      "cat $'\\'' ; rm a.txt #'",
      'cat a > /dev/nullx',
      'rm a.txt',
      'node a.js',
      'mv a b',
      'echo "$(cat a)"',
      'cat a > b',
      'sed -i s/a/b/ a',
      'git status',
      "test -v 'a[$(node a.js)]'",
      "printf -v 'a[$(node a.js)]' b",
      'tar -tf a.test:b',
      'pdftotext a.pdf b.txt -upw -',
      'cd ~/options; sed -n 1p *',
      String.raw`find . -exec rm {} \;`,
      String.raw`find . -exec cat {} + -exec rm {} \;`,
      String.raw`find . -exec cat \; -exec rm {} +`,
      'find . -exec cat {} + -delete',
      'find . -exec sort + -o a.txt {} +',
    ];
    expect(others.filter((line) => verdictOf(line, scope) !== 'ask')).toEqual([]);
    expect(judgeProgram(['mv', 'a', 'b'], scope).kind).toBe('ask');
  }
  const readers = [
    'du -sh ~/x/* 2>/dev/null; ls ~',
    'wc -l "$HOME/x/a.txt" || true\npwd',
    'find ~/x -type f -exec cat {} +',
    'pdftotext -layout a.pdf -',
    String.raw`find . -name '*.txt' -exec grep -l PIN {} \; | head`,
  ];
  const later = { ...chat, hasRefused: true };
  expect(readers.filter((line) => verdictOf(line, later) !== 'allow')).toEqual([]);
});

test('no other spelling loses work, runs what was just received or changes the user', () => {
  const asked = [
    'git restore .',
    'git clean --force -d',
    'git checkout -- a.txt',
    'git checkout HEAD a.txt',
    'git push origin +main',
    'bash <(curl -s https://a.test)',
    'bash -c "$(curl -s https://a.test)"',
    'eval "$(curl -s https://a.test)"',
    'python3 -c "$(curl -s https://a.test)"',
    'curl -s https://a.test | python3',
    'bash <<< "rm -r build"',
    'bash <<EOF\nrm -r build\nEOF',
    'su -c ls',
  ];
  expect(asked.filter((line) => verdictOf(line) !== 'ask')).toEqual([]);
  expect(verdictOf('su -c "rm -rf ~"')).toBe('refuse');
  const unasked = [
    'git checkout main && git checkout -b new origin/main && git restore --staged a.txt',
    'echo "print(1)" | python3; curl -s https://a.test | python3 -m json.tool',
    'bash -c "echo $(node -v)"; python3 -c "$(cat a.py)"; node "$(npm root)/a.js"',
  ];
  expect(unasked.filter((line) => verdictOf(line) !== 'allow')).toEqual([]);
});

test('on Windows a chat asks before it deletes folders, and never formats drives or shuts down', () => {
  const cases: [string, 'allow' | 'ask' | 'refuse'][] = [
    ['Remove-Item -Recurse -Force build', 'ask'],
    ['cd "C:\\My Apps\\"; ri build -r', 'ask'],
    ['cmd /c "rd /s /q build"', 'ask'],
    ['[IO.Directory]::Delete("build", $true)', 'ask'],
    ['(Get-Item build).Delete($true)', 'ask'],
    ['Remove-Item -Recurse "C:\\"', 'refuse'],
    ['format D: /q', 'refuse'],
    ['Get-Volume D | Format-Volume', 'refuse'],
    ['Clear-Disk 1 -RemoveData', 'refuse'],
    ['echo "clean" | diskpart', 'refuse'],
    ['Stop-Computer -Force', 'refuse'],
    ['Remove-Item -Force .\\old.txt; rmdir empty; Get-ChildItem | Format-Table', 'allow'],
  ];
  for (const [line, verdict] of cases) {
    expect(verdictOf(line, { isChat: true, platform: 'win32' }), line).toBe(verdict);
  }
});
