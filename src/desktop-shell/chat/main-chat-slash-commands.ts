export interface KivoappSlashCommand {
  prompt: string;
}

/** The one way to ask for a new app in the main chat; nothing else that people write is guessed at. */
export function parseKivoappSlashCommand(rawText: string): KivoappSlashCommand | undefined {
  const prompt = /^\/kivoapp\s(.*)$/is.exec(rawText)?.[1]?.trim();
  return prompt ? { prompt } : undefined;
}
