import { parseJourneys } from '../../contracts/journeys/journeys.ts';
import { messageOf } from '../../contracts/message-of.ts';
import { BridgeError, type BridgeRequest, optionalText } from './http.ts';

export async function serveJourneys({ appId, input, signal }: BridgeRequest) {
  const { readJourneys, tryJourneys } = await import('../journeys/try-journeys.ts');
  const text = optionalText(input.journeys);
  const newAppRequest = optionalText(input.newAppRequest);
  const journeys = await Promise.try(() =>
    text ? parseJourneys(text) : readJourneys(appId),
  ).catch((error) => {
    throw new BridgeError(400, messageOf(error));
  });
  const results = journeys ? await tryJourneys(appId, journeys, { newAppRequest, signal }) : [];
  return { ok: true, results } as const;
}
