import { useState } from 'react';
import { toggled } from '../../../lib/toggled.ts';
import type { TextEdit } from '../editor/text-field.ts';
import type { FreeFormInputProps } from './composer-props.ts';
import { findMentioned } from './mention-tokens.ts';

/**
 * The sources that are on. A change shows until its owner has answered: clicks may be faster than the echo of the one
 * before, and what was refused is not on.
 */
export function useSourceSelection(props: FreeFormInputProps) {
  const { enabledSourceSlugs = [], onSourcesChange } = props;
  const [choice, setChoice] = useState<string[]>();
  const slugs = choice ?? enabledSourceSlugs;
  const change = (next: string[]) => {
    if (!onSourcesChange || next.length === slugs.length) return;
    setChoice(next);
    void Promise.resolve(onSourcesChange(next)).then(() =>
      setChoice((latest) => (latest === next ? undefined : latest)),
    );
  };
  return {
    slugs,
    toggle: (slug: string) => change(toggled(slugs, slug)),
    switchOn: (mentioned: string[]) => change([...new Set([...slugs, ...mentioned])]),
    /** Deleting a mention switches its source off; the emptying after a send must not. */
    followEdit({ text, previousText, isUserEvent }: TextEdit) {
      if (!isUserEvent || slugs.length === 0) return;
      const before = findMentioned(previousText, props).sources;
      const now = findMentioned(text, props).sources;
      change(slugs.filter((slug) => !before.includes(slug) || now.includes(slug)));
    },
  };
}
