// The desktop as `npm run dev` watches it. A person who quits it means the whole command; after a
// fault the watcher waits for the change that mends it.
let isRestarting = false;
// How the watcher ends us before it starts us again.
process.once('SIGTERM', () => {
  isRestarting = true;
});
process.once('exit', (code) => {
  if (code === 0 && !isRestarting) process.kill(process.ppid, 'SIGTERM');
});
await import('../main/index.ts');
