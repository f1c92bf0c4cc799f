import { cleanup, fireEvent, render } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { OutlinedDocument } from './OutlinedDocument.tsx';

afterEach(cleanup);

test('the outline leads to the heading that was picked, also to the second of two equal ones', () => {
  const content = 'Underlined\n===\n\n# Plan\n\n## **Steps**\n\n# Review\n\n## Steps';
  const view = render(<OutlinedDocument content={content} filePath="/notes.md" />);
  const scroll = vi.fn<() => void>();
  view.getAllByRole('heading', { name: 'Steps' })[1]!.scrollIntoView = scroll;
  fireEvent.click(view.getAllByRole('button', { name: 'Steps' })[1]!);
  expect(scroll).toHaveBeenCalledOnce();

  // Here every heading has the same place, so the scroll that follows the jump would mark another one.
  fireEvent.click(view.getByRole('button', { name: 'Plan' }));
  fireEvent.scroll(view.container.querySelector('.overflow-auto')!);
  expect(view.getByRole('button', { current: true }).textContent).toBe('Plan');
});
