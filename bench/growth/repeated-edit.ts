import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { whenArchived } from '../../main/install/archive.ts';
import { installService } from '../../main/install/install-service.ts';
import { requestFor, sampleAppId, sampleFiles, zipOf } from '../../testing/sample-package.ts';
import type { Growth } from '../growth.ts';
import { inTemporaryFolder } from '../sample-app.ts';

const EDITS = 20;
/** The first edits and the last ones; the fastest of each counts. */
const COMPARED = 3;

/** An edit of an app of 40 MB, until the version that it has replaced is archived. */
export function repeatedEdit(): Promise<Growth> {
  return inTemporaryFolder(async (folder) => {
    process.env.KIVOSTRELL_STAGING_ROOT = join(folder, 'staging');
    const files = Object.fromEntries(
      Array.from({ length: 400 }, (_, number) => [`assets/${number}.png`, randomBytes(100_000)]),
    );
    const times: number[] = [];
    for (let edit = 0; edit <= EDITS; edit++) {
      const bytes = zipOf(sampleFiles({}, { ...files, 'index.html': `Version ${edit}` }));
      const request = requestFor(bytes, { hooks: { confirmReplacement: () => true } });
      // Unlike the elapsed time, other processes do not stretch it much.
      const start = process.cpuUsage();
      const result = await installService.installArtifact(request);
      await whenArchived(sampleAppId);
      const { user, system } = process.cpuUsage(start);
      times.push((user + system) / 1000);
      if (!result.ok) throw new Error(result.error.message);
    }
    // The first install replaces nothing, and the first edit finds an empty archive.
    const costs: Growth['costs'] = [
      Math.min(...times.slice(2, 2 + COMPARED)),
      Math.min(...times.slice(-COMPARED)),
    ];
    return {
      step: `the second and the ${EDITS}th edit of an app of 40 MB`,
      costs,
      unit: 'ms of CPU time',
      limit: 1.2,
    };
  });
}
