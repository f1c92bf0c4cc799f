import { useEffect, useState } from 'react';
import type { HighlightThemes } from './MarkdownContext.tsx';

type CodePlugin = (typeof import('@streamdown/code'))['code'];
export type TokenLines =
  ReturnType<CodePlugin['highlight']> extends infer R
    ? NonNullable<R> extends { tokens: infer T }
      ? T
      : never
    : never;

let plugin: CodePlugin | undefined;
let loading: Promise<CodePlugin> | undefined;

/** The highlighter with its grammars is the largest thing a chat needs, and many chats never need it. */
function loadPlugin(): Promise<CodePlugin> {
  loading ??= import('@streamdown/code').then(({ code }) => (plugin = code));
  return loading;
}

/** Coloured lines of a code text; undefined until they are there, and for languages nobody knows. */
export function useHighlightedCode(
  code: string,
  language: string | undefined,
  themes: HighlightThemes,
  isIncomplete: boolean,
): TokenLines | undefined {
  const [lines, setLines] = useState<TokenLines>();
  const [light, dark] = themes;
  useEffect(() => {
    if (!language) return undefined;
    let isCurrent = true;
    const show = (result: { tokens: TokenLines } | null) => isCurrent && result && setLines(result.tokens);
    const highlight = (highlighter: CodePlugin) => {
      if (!isCurrent || !highlighter.supportsLanguage(language as never)) return;
      show(
        highlighter.highlight(
          { code, language: language as never, themes: [light as never, dark as never], isIncomplete },
          show,
        ),
      );
    };
    if (plugin) highlight(plugin);
    else void loadPlugin().then(highlight);
    return () => {
      isCurrent = false;
    };
  }, [code, language, light, dark, isIncomplete]);
  return lines;
}
