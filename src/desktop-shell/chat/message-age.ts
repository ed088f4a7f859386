/** When a message was made, in ms since 1970: its id holds the time. Nothing for one from elsewhere. */
export function creationTime(messageId: string): number | undefined {
  const [, time] = /^msg-([0-9a-z]+)-/.exec(messageId) ?? [];
  return time ? Number.parseInt(time, 36) : undefined;
}
