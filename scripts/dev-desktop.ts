// The entry point that `npm run dev` watches. Quitting the desktop ends the watcher too; after a
// crash the watcher waits for the next change.
let isRestarting = false;
// The watcher sends SIGTERM before each restart.
process.once('SIGTERM', () => {
  isRestarting = true;
});
process.once('exit', (code) => {
  if (code === 0 && !isRestarting) process.kill(process.ppid, 'SIGTERM');
});
await import('../main/index.ts');
