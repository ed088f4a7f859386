import { expect, test } from 'vitest';
import { startAnalyticsService } from '../../testing/services/feedback.ts';
import { flushAnalytics, initAnalytics, trackEvent } from './analytics.ts';

test('events wait for an address, leave in batches, and are dropped when the service is down', async () => {
  const service = await startAnalyticsService();
  trackEvent('early');
  await flushAnalytics();
  initAnalytics(service.url);
  for (let count = 0; count < 21; count++) trackEvent('later');
  const sizes = () => service.batches.map(({ events }) => events.length).sort((a, b) => b - a);
  await expect.poll(sizes).toEqual([20, 2]);

  initAnalytics('http://127.0.0.1:1');
  trackEvent('lost');
  await flushAnalytics();
  initAnalytics(service.url);
  trackEvent('last');
  await flushAnalytics();
  expect(service.batches.at(-1)?.events).toMatchObject([{ event_type: 'last' }]);
  await service.close();
});
