/** As `NODE_OPTIONS`, this has SIGUSR2 imitate a sleep: time passes while no timer fires. */
export const CLOCK_JUMP = `--import=data:text/javascript,${encodeURIComponent(
  `import os from "node:os";
  process.on("SIGUSR2", () => {
    const [{ now }, { uptime }] = [Date, os];
    Date.now = () => now() + 60000;
    os.uptime = () => uptime() + 60;
  })`,
)}`;
