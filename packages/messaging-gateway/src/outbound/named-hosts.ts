import { disguisedHost } from '@velto/shared/utils/network/disguised-host';

/** Slack reads the second form, whoever wrote it. */
const CODE_OR_LINK = /```[^]*?```|`[^`\n]+`|\[([^[\]\n]+)\]\((https?:[^\s)]+)\)|<(https?:[^\s|<>]+)\|([^<>\n]+)>/gi;

/** A platform shows only a link's words, which can name another place than the one that it leads to. */
export const withNamedHosts = (markdown: string): string =>
  markdown.replace(CODE_OR_LINK, (found, words?: string, target?: string, address?: string, label?: string) => {
    const host = disguisedHost(words ?? label ?? '', target ?? address ?? '');
    return host ? `${found} (${host})` : found;
  });
