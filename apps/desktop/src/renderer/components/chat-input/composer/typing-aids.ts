import { useEffect, useState } from 'react';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { applySmartTypography } from '../../../lib/text/smart-typography.ts';
import type { TextEdit } from '../editor/text-field.ts';

/** What a key that was just pressed should have written, where that differs. */
export function correctTyping({ text, caret, typed }: TextEdit, autoCapitalisation: boolean) {
  if (typed === ' ') {
    const result = applySmartTypography(text, caret);
    return result.replaced ? { text: result.text, caret: result.cursor } : null;
  }
  const capital = typed?.toUpperCase();
  // "ß" would become two letters.
  if (!autoCapitalisation || caret !== 1 || capital === typed || capital?.length !== 1) return null;
  return { text: capital + text.slice(1), caret };
}

/** Read again at each focus: the user may come straight from the settings. */
export function useTypingSettings() {
  const [autoCapitalisation, setAutoCapitalisation] = useState(true);
  const [spellCheck, setSpellCheck] = useState(false);
  const [readings, setReadings] = useState(0);
  useEffect(() => {
    const api = desktopApi();
    // Where they can't be read, the last known values do.
    void Promise.allSettled([
      api.getAutoCapitalisation().then(setAutoCapitalisation),
      api.getSpellCheck().then(setSpellCheck),
    ]);
  }, [readings]);
  return { autoCapitalisation, spellCheck, refresh: () => setReadings((count) => count + 1) };
}
