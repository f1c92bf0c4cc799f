/*
 * Runs the "#" menu's hook for a chat that already carries two of the three labels, and checks
 * which row ids come back for each query, in order.
 */
import { renderHook } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { rowsOf } from './InlineMenu.tsx';
import { useInlineLabelMenu } from './use-inline-label-menu.tsx';

const LABELS = ['Due', 'Due soon', 'Week'].map((name) => ({ id: name, name }));

it.each([
  ['', ['Due soon']],
  ['d', ['Due soon']],
  // Enter takes the first: it must neither add another label nor send the text.
  ['due', ['Due', 'Due soon']],
  ['we', ['Week']],
  ['urgent', ['add']],
])('a chat with the labels "Due" and "Week" is offered for "#%s": %j', (query, offered) => {
  const [onLabelAdd, onAddLabel] = [vi.fn(), vi.fn()];
  // The hook compares parsed ids, so the value behind "::" doesn't matter: "Due" counts as
  // applied, while "Due soon" is still missing.
  const props = { labels: LABELS, sessionLabels: ['Due::2026-01-01', 'Week'], onLabelAdd, onAddLabel };
  const { result } = renderHook(() => useInlineLabelMenu(query, props));
  expect(rowsOf(result.current?.sections ?? []).map(({ id }) => id)).toEqual(offered);
});
