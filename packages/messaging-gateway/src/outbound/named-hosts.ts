import { disguisedHost } from '@velto/shared/utils/network/disguised-host';

const LINK = [
  // Only what is code to every platform.
  /^[ \t]*```[^`\n]*\n(?:(?!```)[^])*^[ \t]*```[ \t]*$/,
  /(?<!\\)`[^`\n]+`/,
  // Discord also reads the address in angle brackets, or with a title.
  /\[(?<words>[^[\]]+)\]\(<?(?<target>https?:(?:[^\s()<>]|\([^\s()]*\))+)>?(?:[ \t][^()\n]*)?\)/,
  // Slack reads this form, whoever wrote it.
  /<(?<address>https?:[^\s|<>]+)\|(?<label>[^<>\n]+)>/,
];
const CODE_OR_LINK = new RegExp(LINK.map(({ source }) => source).join('|'), 'gim');

/** Marks that a platform doesn't show, or shows as mere decoration. */
const MARKS = /^[\s*_~`|]+|[\s*_~`|]+$|\\(?=\W)/g;

/** A platform shows only a link's words, which can name another place than the one that it leads to. */
export const withNamedHosts = (markdown: string): string =>
  markdown.replace(CODE_OR_LINK, (found: string, ...rest: unknown[]) => {
    const { words, target, address, label } = rest.at(-1) as Record<string, string | undefined>;
    const host = disguisedHost((words ?? label ?? '').replaceAll(MARKS, ''), target ?? address ?? '');
    return host ? `${found} (${host})` : found;
  });
