import { setupI18n } from '@velto/shared/i18n/setup';
import { act, cleanup, fireEvent, render } from '@testing-library/react';
import { initReactI18next } from 'react-i18next';
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import { FreeFormInput, type FreeFormInputProps } from './FreeFormInput.tsx';

const onSubmit = vi.fn<FreeFormInputProps['onSubmit']>();
const onInputChange = vi.fn<(text: string) => void>();
beforeAll(() => void setupI18n([initReactI18next]));
beforeEach(() => {
  onSubmit.mockReset();
  onInputChange.mockReset();
});
afterEach(cleanup);

function open(props: Partial<FreeFormInputProps> = {}) {
  const { getByRole } = render(
    <FreeFormInput
      placeholder=""
      sessionId="s"
      isFocusedPanel
      sendMessageKey="enter"
      onSubmit={onSubmit}
      onInputChange={onInputChange}
      {...props}
    />,
  );
  return getByRole('textbox') as HTMLTextAreaElement;
}

describe('the composer', () => {
  it.each([
    ['enter', {}, true],
    ['enter', { shiftKey: true }, false],
    ['enter', { ctrlKey: true }, true],
    // The key that confirms a word of an input method.
    ['enter', { isComposing: true }, false],
    ['cmd-enter', {}, false],
    ['cmd-enter', { metaKey: true }, true],
  ] as const)('with the setting "%s", Enter with %j sends: %s', (sendMessageKey, keys, sends) => {
    const field = open({ sendMessageKey });
    fireEvent.change(field, { target: { value: ' hello ' } });
    fireEvent.keyDown(field, { key: 'Enter', ...keys });
    expect(onSubmit.mock.calls).toEqual(sends ? [['hello', undefined]] : []);
    expect(field.value).toBe(sends ? '' : ' hello ');
  });

  it('sends nothing when there is nothing to send', () => {
    const field = open({ initialValue: '  ' });
    fireEvent.keyDown(field, { key: 'Enter' });
    expect(onSubmit).not.toHaveBeenCalled();
  });

  it('takes back a text of its own session only', () => {
    const field = open({ initialValue: 'typed' });
    const restore = (sessionId: string, text: string) =>
      act(() => void window.dispatchEvent(new CustomEvent('velto:restore-input', { detail: { sessionId, text } })));
    restore('other', 'foreign');
    expect(field.value).toBe('typed');
    restore('s', 'stopped');
    expect(field.value).toBe('stopped');
  });
});
