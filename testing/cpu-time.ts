/** The CPU time of synchronous work. Unlike the elapsed time, other processes do not stretch it. */
export function cpuMsOf(work: () => unknown): number {
  const start = process.threadCpuUsage();
  work();
  return process.threadCpuUsage(start).user / 1000;
}
