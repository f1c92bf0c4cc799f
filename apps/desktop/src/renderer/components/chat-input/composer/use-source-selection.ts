import { useState } from 'react';
import { toggled } from '../../../lib/toggled.ts';
import type { TextEdit } from '../editor/text-field.ts';
import type { FreeFormInputProps } from './composer-props.ts';
import { findMentioned } from './mention-tokens.ts';

/** The sources that are on. A change shows at once, before the owner has confirmed it. */
export function useSourceSelection(props: FreeFormInputProps) {
  const { enabledSourceSlugs = [], onSourcesChange } = props;
  const confirmed = enabledSourceSlugs.join();
  const [choice, setChoice] = useState<{ confirmed: string; slugs: string[] }>();
  if (choice && choice.confirmed !== confirmed) setChoice(undefined);
  const slugs = choice?.slugs ?? enabledSourceSlugs;
  const change = (next: string[]) => {
    if (!onSourcesChange || next.length === slugs.length) return;
    setChoice({ confirmed, slugs: next });
    onSourcesChange(next);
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
