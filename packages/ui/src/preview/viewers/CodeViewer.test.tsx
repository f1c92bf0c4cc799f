/*
 * Renders the viewer with a short text and with two oversized ones, checking that a notice
 * paragraph appears just when text was dropped and that the page's text stays bounded.
 */
import { cleanup, render } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { CodeViewer } from './CodeViewer.tsx';

afterEach(cleanup);

it.each([
  ['whole', 'a\nb\n', false],
  ['in part, with one line of megabytes', 'a'.repeat(600_000), true],
  ['in part, with more lines than a page can hold', 'a\n'.repeat(600_000), true],
])('shows a text %s', (_, code, isCut) => {
  const { container } = render(<CodeViewer code={code} />);
  expect(container.querySelector('p') !== null).toBe(isCut);
  expect(container.textContent.length).toBeLessThan(510_000);
});
