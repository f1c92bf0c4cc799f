export const quote = (text: string) => text.trim().replaceAll(/^/gm, '> ');

/**
 * A message together with those that its sender has forwarded, which some platforms keep apart from its text. Quoted,
 * the words of others are no command and don't pass for the sender's own.
 */
export const withForwarded = (text: string, forwarded: readonly (string | undefined)[]): string =>
  [text, ...forwarded.map((words) => words?.trim() && quote(words))].filter(Boolean).join('\n\n');
