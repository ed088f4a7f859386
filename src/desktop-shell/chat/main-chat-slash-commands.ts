interface KivoappSlashCommand {
  prompt: string;
}

/** The only way to request a new app in the main chat; intent is never inferred from free text. */
export function parseKivoappSlashCommand(rawText: string): KivoappSlashCommand | undefined {
  const prompt = /^\/kivoapp\s(.*)$/is.exec(rawText)?.[1]?.trim();
  return prompt ? { prompt } : undefined;
}
