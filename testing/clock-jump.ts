/** The desktop detects sleep by a jump of the clock. As `NODE_OPTIONS`, this makes SIGUSR2 cause one. */
export const CLOCK_JUMP = `--import=data:text/javascript,${encodeURIComponent(
  'process.on("SIGUSR2", () => { const { now } = Date; Date.now = () => now() + 60000; })',
)}`;
