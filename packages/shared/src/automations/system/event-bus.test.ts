/*
 * Checks who gets an event, that a failing handler holds up no other, and that a disposed bus
 * takes no handlers.
 */
import { expect, it, vi } from 'vitest';
import { WorkspaceEventBus } from './event-bus.ts';

it('hands an event to its own handlers and to those of all events, also when one fails', async () => {
  const bus = new WorkspaceEventBus('w1');
  const [own, other, any] = [vi.fn(), vi.fn(), vi.fn()];
  const payload = { workspaceId: 'w', timestamp: 0 };
  bus.on('LabelAdd', () => Promise.reject(new Error('broken')));
  const end = bus.on('LabelAdd', own);
  bus.on('LabelRemove', other);
  bus.onAny(any);
  await bus.emit('LabelAdd', payload);
  // From here `own` gets nothing, so its count stays at one while `any` reaches two.
  end();
  await bus.emit('LabelAdd', payload);
  expect([own, other, any].map(({ mock }) => mock.calls.length)).toEqual([1, 0, 2]);
  bus.dispose();
  bus.onAny(any);
  expect(bus.getHandlerCount()).toBe(0);
});
