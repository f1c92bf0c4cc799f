const FENCE = /^[ \t]*```([\w+#-]{0,20}(?![\w+#-]))?([^\n`]*)\n([\s\S]*?)(?:\n[ \t]*```[ \t]*$|(?![\s\S]))/gm;

/** The leftmost match wins, so nothing inside code or an address is taken for a mark. */
const INLINE = [
  /`(?<code>[^`\n]+)`/,
  /\[(?<label>[^[\]\n]+)\]\((?<href>https?:\/\/(?:[^\s()]|\([^\s()]*\))+)\)/,
  /https?:\/\/[^\s*]+/,
  /(?<![\w*])\*\*(?<bold>[^\s*/](?:.*?\S)??)\*\*(?!\*)/,
  /~~(?<struck>\S(?:.*?\S)??)~~/,
  /(?<![\w*/])(?<mark>[*_])(?<italic>[^\s*_](?:[^*_\n]*[^\s*_])?)\k<mark>(?![\w*])/,
];
const anyOf = (patterns: RegExp[]) => new RegExp(patterns.map(({ source }) => source).join('|'), 'gm');
const IN_LINES = anyOf([/^#{1,6} +(?<heading>.+)$/, ...INLINE]);
/** Marked words begin no line, so "**# of users**" keeps its "#". */
const IN_WORDS = anyOf(INLINE);

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => ENTITIES[character]!);

/** Markdown as the few HTML tags that Telegram knows. Lists, tables and the rest read well as they are. */
export function formatForTelegram(markdown: string): string {
  return convert(markdown, FENCE, formatLines, ([, language, words = '', code]) => {
    // A plan must not be able to say something that its reader doesn't see.
    const caption = words.trim() && `${escapeHtml(words.trim())}\n`;
    const attribute = language ? ` class="language-${language}"` : '';
    return `${caption}<pre><code${attribute}>${escapeHtml(code!)}</code></pre>`;
  });
}

const formatLines = (text: string) => formatInline(text, IN_LINES);

function formatInline(text: string, pattern = IN_WORDS): string {
  return convert(text, pattern, escapeHtml, (match) => {
    const { code, label, href, heading, bold = heading, struck, italic } = match.groups!;
    if (code) return `<code>${escapeHtml(code)}</code>`;
    if (label && href) return `<a href="${escapeHtml(href)}">${escapeHtml(label)}</a>`;
    if (bold) return `<b>${formatInline(bold)}</b>`;
    if (struck) return `<s>${formatInline(struck)}</s>`;
    if (italic) return `<i>${formatInline(italic)}</i>`;
    return escapeHtml(match[0]);
  });
}

function convert(
  text: string,
  pattern: RegExp,
  between: (text: string) => string,
  matched: (match: RegExpExecArray) => string,
): string {
  let result = '';
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    result += between(text.slice(end, match.index)) + matched(match);
    end = match.index + match[0].length;
  }
  return result + between(text.slice(end));
}
