/**
 * In a shared channel people address the bot, as in "@Velto /stop". With its mention in front, the command would be no
 * command, and the agent would work on. Elsewhere a mention is a part of what somebody says.
 */
export const withoutAddress = (text: string, botId = ''): string =>
  text.replace(new RegExp(`^\\s*<@!?${botId}(?:\\|[^>]*)?>\\s*(?=/)`), '');
