/*
 * Checks what `holdKeys` does when the chat can't be made and the words have no composer to go
 * back to: the notice shows them with the error, and its action hands them to `retry`.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { toast } from '../../ui/toaster.tsx';
import { holdKeys } from './hold-keys.ts';

afterEach(() => document.body.replaceChildren());

it.each([
  ['a click on a button', 'button', false],
  ['a shortcut in a search field', 'input', true],
])(
  'keeps what was typed after %s when the chat can not be made, and makes it with that',
  async (_, left, takesText) => {
    const told = vi.spyOn(toast, 'error').mockReturnValue('');
    document.body.innerHTML = `<div id="root"><${left}></div>`;
    document.querySelector<HTMLElement>(left)!.focus();
    // For the input this would succeed, yet the words must not land in a search field.
    document.execCommand = () => takesText;
    const making = Promise.withResolvers<{ id: string }>();
    const retry = vi.fn(async () => undefined);
    const held = holdKeys('enter', making.promise, retry);
    // By now the focus is in the unseen field.
    (document.activeElement as HTMLTextAreaElement).value = 'Buy bread';
    making.reject(new Error('disk full'));
    await held;

    const { description, action, onClose } = told.mock.calls[0]![1]!;
    expect(description).toBe('disk full\n\nBuy bread');
    action!.onClick();
    onClose!();
    expect(retry).toHaveBeenCalledWith('Buy bread');
  },
);
