import { takeFocus } from '@velto/ui/focus';
import type { KeyboardEvent } from 'react';

const STEPS: Partial<Record<string, number>> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 };

/**
 * Arrow keys lead from file to file, for a container whose children are the lines. Those just out of view are drawn
 * already, and come in with the focus.
 */
export function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget, ctrlKey, metaKey, altKey } = event;
  const target = event.target as HTMLElement;
  const step = STEPS[key];
  if (!step || ctrlKey || metaKey || altKey) return;
  const lines = Array.from(currentTarget.children, (line) => [...line.querySelectorAll<HTMLElement>('button')]);
  const own = lines.find((line) => line.includes(target));
  if (!own) return;
  const place = own.indexOf(target);
  const isSideways = key === 'ArrowLeft' || key === 'ArrowRight';
  // A heading may hold nothing to focus, and the last line of a group fewer files than the others.
  const stops = isSideways ? lines.flat() : lines.flatMap((line) => line[place] ?? line.at(-1) ?? []);
  const next = stops[stops.indexOf(target) + step];
  if (!next) return;
  event.preventDefault();
  takeFocus(next);
}
