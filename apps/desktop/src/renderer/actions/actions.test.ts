/*
 * Checks how a key press finds its action: the match with a hotkey, the when-clauses that limit
 * where it holds, and the registry's dispatch, which joins both. The registry tests use real
 * action ids, so their results rest on the hotkeys, clauses and order of the definitions table.
 * The focus zone and the page body are shared state, and the tests that change them put them back.
 */
import { describe, expect, it, vi } from 'vitest';
import { formatHotkey, matchesHotkey } from './hotkeys.ts';
import { evaluateWhen, setCurrentZone, type KeybindingContext } from './keybinding-context.ts';
import { createActionRegistry } from './registry.tsx';

/**
 * An event that isn't cancelable would keep defaultPrevented false even when an action took the
 * key.
 */
const press = (init: KeyboardEventInit) => new KeyboardEvent('keydown', { cancelable: true, ...init });

describe('hotkeys', () => {
  // A typed letter, digit or plus outranks the place of its key: "a" typed at KeyQ matches mod+a
  // and not mod+q, and "+" at BracketRight doesn't match mod+]. Shift is ignored only where "/"
  // itself is typed, so "?" at Slash fails for its Shift.
  it.each([
    ['mod+n', { key: 'n', ctrlKey: true }, false, true],
    ['mod+n', { key: 'n', ctrlKey: true }, true, false],
    ['mod+n', { key: 'N', ctrlKey: true, shiftKey: true }, false, false],
    ['mod+shift+]', { key: '}', code: 'BracketRight', metaKey: true, shiftKey: true }, true, true],
    ['mod+a', { key: 'a', code: 'KeyQ', keyCode: 65, metaKey: true }, true, true],
    ['mod+q', { key: 'a', code: 'KeyQ', keyCode: 65, metaKey: true }, true, false],
    ['mod+n', { key: 'т', code: 'KeyN', keyCode: 78, ctrlKey: true }, false, true],
    ['mod+/', { key: '/', code: 'Digit7', ctrlKey: true, shiftKey: true }, false, true],
    ['mod+/', { key: '?', code: 'Slash', ctrlKey: true, shiftKey: true }, false, false],
    ['mod+/', { key: '.', code: 'Slash', ctrlKey: true }, false, true],
    ['mod+1', { key: '&', code: 'Digit1', ctrlKey: true }, false, true],
    ['mod+,', { key: ',', code: 'KeyM', ctrlKey: true }, false, true],
    ['mod+]', { key: '+', code: 'BracketRight', ctrlKey: true }, false, false],
    ['mod+.', { key: 'v', code: 'Period', ctrlKey: true }, false, false],
    ['tab', { key: 'Tab', code: 'Tab', ctrlKey: true }, false, false],
  ])('%s and %j on a Mac %s: %s', (hotkey, init, mac, expected) => {
    // The platform is passed in, so the result doesn't depend on the machine that runs the test.
    expect(matchesHotkey(press(init), hotkey, mac)).toBe(expected);
  });

  it('writes them as each system does', () => {
    expect(formatHotkey('mod+shift+n', true)).toBe('⌘⇧N');
    expect(formatHotkey('mod+shift+n', false)).toBe('Ctrl+Shift+N');
  });
});

describe('when-clauses', () => {
  const context = { inputFocus: false, navigatorFocus: true, hasSelection: true } as KeybindingContext;
  // An absent clause holds everywhere, but an empty one is a single term with no name, which is
  // false. The fourth row shows that && binds tighter than ||: (false && true) || true is true,
  // while false && (true || true) would be false.
  it.each([
    [undefined, true],
    ['', false],
    ['!inputFocus && navigatorFocus', true],
    ['inputFocus && navigatorFocus || hasSelection', true],
    ['!unknown', true],
  ])('%j is %s', (clause, expected) => expect(evaluateWhen(clause, context)).toBe(expected));
});

describe('the action registry', () => {
  it('offers Escape to the list first, then to the chat, and leaves it alone when neither wants it or a word is being composed', () => {
    const registry = createActionRegistry();
    const [clear, stop] = [vi.fn(), vi.fn()];
    let hasListSelection = true;
    // Registered first on purpose of the order: the list's action still gets Escape before it,
    // because it stands earlier in the definitions table.
    registry.register({ actionId: 'chat.stopProcessing', handler: stop, enabled: () => true });
    registry.register({ actionId: 'navigator.clearSelection', handler: clear, enabled: () => hasListSelection });
    // Clearing needs the navigator zone. Stopping holds there too, since these presses have no
    // target and so no input focus.
    setCurrentZone('navigator');
    const escape = { key: 'Escape', code: 'Escape' };
    registry.dispatch(press({ ...escape, isComposing: true }));
    registry.dispatch(press(escape));
    hasListSelection = false;
    registry.dispatch(press(escape));
    expect([clear.mock.calls.length, stop.mock.calls.length]).toEqual([1, 1]);
    // Nothing is registered for mod+n here, so the key must keep its usual meaning.
    const other = press({ key: 'n', ctrlKey: true });
    registry.dispatch(other);
    expect(other.defaultPrevented).toBe(false);
    setCurrentZone('chat');
  });

  it('takes the focus to nothing behind a dialog', () => {
    const registry = createActionRegistry();
    const focusChat = vi.fn();
    registry.register({ actionId: 'nav.focusChat', handler: focusChat });
    // A dialog that is still in the page but marked closed no longer blocks: the count stays 0 at
    // first and then becomes 1.
    for (const state of ['data-open', 'data-closed']) {
      document.body.innerHTML = `<div data-slot="dialog-content" ${state}></div>`;
      registry.dispatch(press({ key: '3', ctrlKey: true }));
      expect(focusChat).toHaveBeenCalledTimes(state === 'data-open' ? 0 : 1);
    }
    document.body.innerHTML = '';
  });

  it('leaves no view while a form in a dialog is being typed', () => {
    const registry = createActionRegistry();
    const [newChat, newWindow] = [vi.fn(), vi.fn()];
    registry.register({ actionId: 'app.newChat', handler: newChat });
    registry.register({ actionId: 'app.newWindow', handler: newWindow });
    document.body.innerHTML = '<div data-slot="dialog-content"><form><input></form></div>';
    // The form is recognised from the event's target, so these presses go through the page instead
    // of straight to dispatch.
    window.addEventListener('keydown', registry.dispatch, { capture: true });
    const pressInForm = (init: KeyboardEventInit) => {
      const event = press({ ctrlKey: true, bubbles: true, ...init });
      document.querySelector('input')!.dispatchEvent(event);
      return event.defaultPrevented;
    };
    // The browser has a meaning of its own for the key.
    expect([pressInForm({ key: 'n' }), pressInForm({ key: 'N', shiftKey: true })]).toEqual([true, true]);
    // Both keys are taken from the browser, but only the new window opens: a new chat is marked
    // leavesView in the table and would replace the view behind the form.
    expect([newChat.mock.calls.length, newWindow.mock.calls.length]).toEqual([0, 1]);
    window.removeEventListener('keydown', registry.dispatch, { capture: true });
    document.body.innerHTML = '';
  });
});
