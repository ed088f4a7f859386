const reverseDnsPattern = /^[a-z][a-z0-9-]{2,63}(?:\.[a-z][a-z0-9-]{2,63}){1,3}$/;

/** The form of an installed app's id, such as "app.local.pomodoro". */
export function isReverseDnsAppId(id: string): boolean {
  return reverseDnsPattern.test(id);
}
