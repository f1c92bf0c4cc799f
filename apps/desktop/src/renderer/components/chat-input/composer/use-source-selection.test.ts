/*
 * Checks that quick toggles build on each other before the owner has answered, and that the
 * owner's list counts again afterwards.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { FreeFormInputProps } from './composer-props.ts';
import { useSourceSelection } from './use-source-selection.ts';

afterEach(cleanup);

test('sources that are chosen faster than the server answers all stay on, and one that is refused does not', async () => {
  const sent: string[][] = [];
  const answers: (() => void)[] = [];
  const onSourcesChange = (slugs: string[]) => {
    sent.push(slugs);
    return new Promise<void>((resolve) => answers.push(resolve));
  };
  const { result, rerender } = renderHook(
    (enabledSourceSlugs: string[]) => useSourceSelection({ enabledSourceSlugs, onSourcesChange } as FreeFormInputProps),
    { initialProps: [] as string[] },
  );
  act(() => result.current.toggle('mail'));
  act(() => result.current.toggle('wiki'));
  // The owner has caught up with the first toggle only. The pending choice must outlast this, or
  // `wiki` would be missing from the next list.
  rerender(['mail']);
  act(() => result.current.toggle('shop'));
  expect(sent.at(-1)).toEqual(['mail', 'wiki', 'shop']);
  // Just the last answer matches the pending list and clears it, so `mail` from the props remains.
  await act(async () => answers.forEach((answer) => answer()));
  expect(result.current.slugs).toEqual(['mail']);
});
