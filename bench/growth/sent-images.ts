import { randomBytes } from 'node:crypto';
import { openEngine } from '../../testing/engine-home.ts';
import type { Growth } from '../growth.ts';

const [FEW, MANY] = [4, 40];

/** What one message sends to the model in a chat with so many images, one in each message. */
export async function sentImages(): Promise<Growth> {
  const home = await openEngine(() => ({ text: 'A photo.' }));
  const costs: number[] = [];
  try {
    for (let count = 1; count <= MANY; count++) {
      const data = randomBytes(600_000).toString('base64');
      await home.say([
        { type: 'image', source: { type: 'base64', mediaType: 'image/png', data } },
        { type: 'text', text: 'What is this?' },
      ]);
      if (count !== FEW && count !== MANY) continue;
      await home.say('And what else?');
      costs.push(JSON.stringify(home.server.requests.at(-1)?.body).length / 1e6);
    }
  } finally {
    await home.close();
  }
  const step = `a message sent in a chat with ${FEW} and with ${MANY} images`;
  return { step, costs: costs as Growth['costs'], unit: 'MB', limit: 2 };
}
