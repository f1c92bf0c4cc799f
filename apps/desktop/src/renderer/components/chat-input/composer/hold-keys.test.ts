import { afterEach, expect, it, vi } from 'vitest';
import { toast } from '../../ui/toaster.tsx';
import { holdKeys } from './hold-keys.ts';

afterEach(() => document.body.replaceChildren());

it('keeps what was typed after a click on a button when the chat can not be made, and makes it with that', async () => {
  const told = vi.spyOn(toast, 'error').mockReturnValue('');
  document.body.innerHTML = '<div id="root"><button>New chat</button></div>';
  document.querySelector('button')!.focus();
  document.execCommand = () => false;
  const making = Promise.withResolvers<{ id: string }>();
  const retry = vi.fn(async () => undefined);
  const held = holdKeys('enter', making.promise, retry);
  (document.activeElement as HTMLTextAreaElement).value = 'Buy bread';
  making.reject(new Error('disk full'));
  await held;

  const { description, action, onClose } = told.mock.calls[0]![1]!;
  expect(description).toBe('disk full\n\nBuy bread');
  action!.onClick();
  onClose!();
  expect(retry).toHaveBeenCalledWith('Buy bread');
});
