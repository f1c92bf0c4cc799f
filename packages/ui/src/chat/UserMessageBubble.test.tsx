/*
 * Renders a bubble for texts with a web address in them and checks that a click hands over that
 * address alone, without the comma, full stop or closing bracket of the sentence.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { UserMessageBubble } from './UserMessageBubble.tsx';

afterEach(cleanup);

test.each([
  ['Look at https://a.example/b?c=1, please', 'https://a.example/b?c=1'],
  ['(see http://a.example)', 'http://a.example'],
  ['https://a.example/Mercury_(planet).', 'https://a.example/Mercury_(planet)'],
])('opens the web address in "%s"', (content, address) => {
  const onUrlClick = vi.fn();
  const { container } = render(<UserMessageBubble content={content} onUrlClick={onUrlClick} />);
  fireEvent.click(screen.getByRole('link', { name: address }));
  expect(onUrlClick).toHaveBeenCalledWith(address);
  // Cutting the text into links must neither lose nor add a character.
  expect(container.textContent).toBe(content);
});
