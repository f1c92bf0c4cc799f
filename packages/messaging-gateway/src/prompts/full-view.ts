import { escapeHiddenInMarkdown } from '@velto/shared/utils/escape-hidden';

/** After a fence some platforms show only the code, whatever stands there in place of a language. */
const FENCE = /^([ \t>]*`{3,})([^`\n]*)$/gm;
const LANGUAGE = /^[\w+#]{0,12}$/;

/**
 * Where a link would begin that shows its words in place of its address, also in Slack's own way of writing one. For a
 * person or a channel, Slack shows the name in place of the words.
 */
const NAMED_LINK = /\](?=\()|<(?=(?:[a-z]+:|[@#])[^\s>]*\|)/gi;

/** Many of them would push what follows out of view. */
export const foldBlankLines = (text: string): string =>
  text.replaceAll(/\n(?:[ \t\u3000]*\n){3,}/g, (run) => `\n[${run.split('\n').length - 2} blank lines]\n`);

/** For Markdown that somebody answers: no platform may hide a part of it. Discord covers what stands in `||`. */
export const inFullView = (markdown: string): string =>
  foldBlankLines(escapeHiddenInMarkdown(markdown))
    .replaceAll(/\|(?=\|)/g, '|\u2060')
    .replaceAll(NAMED_LINK, '$&\u2060')
    .replaceAll(FENCE, (fence, marks: string, words: string) =>
      LANGUAGE.test(words.trim()) ? fence : `${marks}\n${words.trim()}`,
    );
