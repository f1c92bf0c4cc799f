/*
 * Brings text to a text area as `beforeinput` events and checks what `keepOutUnseenWords` inserts
 * in its place, recorded by a mocked `execCommand`.
 */
import { expect, it, onTestFinished, vi } from 'vitest';
import { keepOutUnseenWords } from './pasted-text.ts';

it('lets only words into a plain field by paste or drop that can be seen', () => {
  const insert = vi.fn();
  const { execCommand } = document;
  document.execCommand = insert;
  keepOutUnseenWords();
  const field = document.body.appendChild(document.createElement('textarea'));
  onTestFinished(() => {
    document.execCommand = execCommand;
    field.remove();
  });
  for (const inputType of ['insertFromPaste', 'insertFromDrop']) {
    const bring = (data: string) =>
      field.dispatchEvent(new InputEvent('beforeinput', { data, inputType, bubbles: true, cancelable: true }));
    // The two tag letters go, and `&amp;` becomes `&amp;amp;`, so that the page shows it as it was
    // copied.
    expect(bring('Sum up \u{E0061}\u{E0062}<this> &amp; that')).toBe(false);
    expect(insert).toHaveBeenLastCalledWith('insertHTML', false, 'Sum up &lt;this> &amp;amp; that');
    // A soft hyphen and the joiners in words and emoji stay, so the browser inserts this text
    // itself.
    expect(bring('co\u00ADop, می\u200Cخواهم 👩‍💻')).toBe(true);
  }
  expect(insert).toHaveBeenCalledTimes(2);
});
