import { layers, type DismissibleLayerRegistration } from '@velto/ui/layers';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { closeTopOverlay, hasOpenOverlay } from './overlays.ts';

afterEach(() => document.body.replaceChildren());

function open(id: string, more: Partial<DismissibleLayerRegistration> = {}) {
  const close = vi.fn();
  onTestFinished(layers.registerLayer({ id, type: 'custom', close, ...more }));
  return close;
}

it.each([
  ['<div role="dialog" data-slot="toast"></div>', false],
  ['<div data-slot="select-content" data-closed></div>', false],
  ['<div role="dialog" data-ca-island-dialog="true" data-state="closed"></div>', false],
  ['<div role="dialog" data-ca-island-dialog="true" data-state="open"></div>', true],
  ['<div data-inline-menu></div>', true],
])('%s is an open overlay: %s', (html, expected) => {
  document.body.innerHTML = html;
  expect(hasOpenOverlay()).toBe(expected);
});

it('closes a popup first, then the newest layer of the highest priority', () => {
  const closers = [open('a', { priority: 1 }), open('b', { priority: 1 }), open('c')];
  open('d', { priority: 9, isOpen: false });
  document.body.innerHTML = '<button role="dialog"></button>';
  const dialog = document.querySelector('button')!;
  dialog.addEventListener('keydown', (event) => event.preventDefault());
  dialog.focus();
  closeTopOverlay();
  dialog.remove();
  closeTopOverlay();
  expect(closers.map(({ mock }) => mock.calls.length)).toEqual([0, 1, 0]);
});

it('steps back on Escape, and closes when there is no way back', () => {
  const close = open('menu', { canBack: () => true, back: vi.fn().mockReturnValueOnce(true) });
  const escape = () => window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  escape();
  expect(close).not.toHaveBeenCalled();
  escape();
  expect(close).toHaveBeenCalledOnce();
});
