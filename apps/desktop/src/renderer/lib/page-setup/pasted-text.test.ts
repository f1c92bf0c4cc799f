import { expect, it, onTestFinished, vi } from 'vitest';
import { keepOutUnseenWords } from './pasted-text.ts';

it('lets only words into a plain field by paste that can be seen', () => {
  const insert = vi.fn();
  const { execCommand } = document;
  document.execCommand = insert;
  keepOutUnseenWords();
  const field = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => {
    document.execCommand = execCommand;
    field.remove();
  });
  const paste = (data: string) =>
    field.dispatchEvent(
      new InputEvent('beforeinput', { data, inputType: 'insertFromPaste', bubbles: true, cancelable: true }),
    );
  expect(paste('Sum up \u{E0061}\u{E0062}this')).toBe(false);
  expect(insert).toHaveBeenCalledExactlyOnceWith('insertText', false, 'Sum up this');
  expect(paste('co\u00ADop, می\u200Cخواهم 👩‍💻')).toBe(true);
});
