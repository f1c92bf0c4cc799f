import { expect, it } from 'vitest';
import type { Target } from './browser.ts';
import { fitInto, WindowPlacement } from './window-placement.ts';

const box = ([x = 0, y = 0, width = 0, height = 0]: number[]) => ({ x, y, width, height });

it.each([
  ['that is too large shrinks', [0, 0, 1366, 768], [1, 20, 1400, 900], [8, 36, 1350, 724]],
  ['from a screen that is gone comes back', [0, 0, 1366, 768], [2000, 100, 800, 600], [558, 100, 800, 600]],
  ['under a panel comes out', [0, 40, 1366, 728], [100, 0, 800, 600], [100, 76, 800, 600]],
  ['that fills a screen on the left stays', [-1920, 0, 1920, 1080], [-1920, 0, 1920, 1080], null],
])('a window %s', (_name, area, window, fitted) => {
  expect(fitInto(box(area), box(window))).toEqual(fitted && box(fitted));
});

it('fits a window from a larger screen before it is maximised, also while it has not reached its place', async () => {
  const large = box([0, 20, 1920, 1040]);
  const placement = new WindowPlacement(large, true);
  const asked: object[] = [];
  const send = async (_method: string, params?: { bounds: object }) => {
    if (params) asked.push(params.bounds);
    return { windowId: 1, bounds: { left: 1, top: 20, width: 1364, height: 743, windowState: 'normal' } };
  };
  placement.attach({ send } as unknown as Target);
  void placement.move(large);
  await placement.fitOnce(box([0, 0, 1366, 768]));
  expect(asked.slice(1)).toEqual([{ left: 8, top: 36, width: 1350, height: 724 }, { windowState: 'maximized' }]);
});

it('minimises a maximised window without making it smaller first', async () => {
  const placement = new WindowPlacement(box([0, 0, 800, 600]));
  const states: string[] = [];
  const send = async (_method: string, params?: { bounds: { windowState: string } }) => {
    if (params) states.push(params.bounds.windowState);
    return { windowId: 1 };
  };
  placement.attach({ send } as unknown as Target);
  for (const state of ['maximised', 'minimised', 'maximised'] as const) await placement.setState(state);
  expect(states).toEqual(['maximized', 'minimized', 'normal', 'maximized']);
});

it('keeps the place of a window that goes to full screen', async () => {
  const place = box([100, 76, 800, 600]);
  const placement = new WindowPlacement(place);
  const bounds = { left: 0, top: 0, width: 1366, height: 768, windowState: 'fullscreen' };
  placement.attach({ send: async () => ({ windowId: 1, bounds }) } as unknown as Target);
  await placement.refresh();
  expect(placement.state).toBe('maximised');
  expect(placement.bounds).toEqual(place);
});
