/*
 * Colours code with Shiki in a worker, away from the page's own thread. Each request is answered
 * once under its own id, with token lines or with null, which leaves the text plain.
 */
import { bundledLanguages, createHighlighter, type BundledLanguage, type Highlighter } from 'shiki';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import type { CodeToken, HighlightAnswer, HighlightRequest } from './highlight.ts';
import { knownThemes } from './known-themes.ts';

/** Past these a line stays plain: compressed files have lines that no grammar gets through. */
const LIMITS = { tokenizeMaxLineLength: 5000, tokenizeTimeLimit: 10_000 };

/**
 * The promise is kept, not its result, so that requests arriving during the start share one
 * highlighter.
 */
let highlighter: Promise<Highlighter> | undefined;

async function highlight({ code, language, themes, fromLine }: HighlightRequest): Promise<CodeToken[][] | null> {
  if (!Object.hasOwn(bundledLanguages, language)) return null;
  highlighter ??= createHighlighter({
    themes: [],
    langs: [],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  });
  const shiki = await highlighter;
  const { light, dark } = knownThemes(themes);
  await Promise.all([shiki.loadLanguage(language as BundledLanguage), shiki.loadTheme(light, dark)]);
  const { tokens } = shiki.codeToTokens(code, {
    lang: language as BundledLanguage,
    themes: { light, dark },
    ...LIMITS,
  });
  // The whole code is tokenized, since a line's colours can depend on those above it, but the
  // lines before `fromLine` are not sent back.
  return tokens.slice(fromLine).map((line) => line.map(({ content, htmlStyle }) => ({ content, style: htmlStyle })));
}

const port = globalThis as unknown as {
  onmessage: (event: MessageEvent<HighlightRequest>) => void;
  postMessage: (answer: HighlightAnswer) => void;
};
port.onmessage = ({ data }) => {
  const answer = (lines: CodeToken[][] | null) => port.postMessage({ id: data.id, lines });
  // A failure has to be answered too, or the page would wait for this id forever.
  highlight(data).then(answer, (error) => {
    console.error('Failed to highlight code:', error);
    answer(null);
  });
};
