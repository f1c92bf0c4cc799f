/** Code and addresses come first, so that nothing inside them is taken for a mark. */
const MARKUP =
  /(```[\s\S]*?(?:```|(?![\s\S]))|`[^`\n]+`|https?:\/\/[^\s*]+)|^#{1,6} +(.+)$|\*\*([^\s*/][^*\n]*)\*\*|~~([^~\n]+)~~|\[([^[\]\n]+)\]\((https?:\/\/[^\s()]+)\)/gm;

/** Markdown in WhatsApp's own marks, which know neither headings nor links. */
export function formatForWhatsApp(markdown: string): string {
  return markdown.replace(MARKUP, (...[, verbatim, heading, bold, struck, label, address]: (string | undefined)[]) => {
    if (verbatim) return verbatim;
    if (heading) return `*${heading.replaceAll('**', '')}*`;
    if (bold) return `*${bold}*`;
    return struck ? `~${struck}~` : `${label} (${address})`;
  });
}
