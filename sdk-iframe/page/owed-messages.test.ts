import { expect, test } from 'vitest';
import { userTexts } from './items.ts';
import { keepForLater, keepQueuedMessagesLast } from './owed-messages.ts';
import { setState, transcript } from './state.ts';

test('messages that wait for a run stand last, in the order in which they were sent', () => {
  for (const text of ['Make it green', 'No, blue']) {
    const messages = [transcript.addUserMessage(text)];
    // The page is refreshed before the message has joined the queue.
    keepQueuedMessagesLast();
    const job = { id: text, prompt: text, localPaths: [], messages };
    keepForLater(job);
    setState(({ followUps }) => ({ followUps: [...followUps, job] }));
  }
  transcript.addSystemMessage('The app is tested.', 'info');
  keepQueuedMessagesLast();
  expect(userTexts()).toEqual(['Make it green', 'No, blue']);
  expect(transcript.getMessages()[0]).toMatchObject({ text: 'The app is tested.' });
});
