import { useLayoutEffect, useRef } from 'react';

/** By the key of a row, the key of the element that draws it. */
export type Slots = ReadonlyMap<string, string>;

/**
 * A row keeps its element while it is drawn. After a jump, which leaves at most the keyboard's row, the new rows take
 * over the elements of the old ones: changing their texts is much faster than building and styling them anew.
 */
export function assignSlots(before: Slots, keys: readonly string[], mayReuse: boolean): Slots {
  const isJump = mayReuse && keys.filter((key) => before.has(key)).length <= 1;
  const freed = isJump ? [...before].filter(([key]) => !keys.includes(key)).map(([, slot]) => slot) : [];
  const taken = new Set(before.values());
  const newSlot = (name: string): string => (taken.has(name) ? newSlot(`${name} `) : name);
  return new Map(keys.map((key) => [key, before.get(key) ?? freed.shift() ?? newSlot(key)]));
}

/** Elements pass from row to row only by scrolling, never because the list has other `content`. */
export function useRowSlots(content: unknown, keys: readonly string[], isEnabled: boolean): Slots {
  const drawn = useRef<{ content?: unknown; slots: Slots }>({ slots: new Map() });
  // oxlint-disable-next-line react/refs -- what stands in the page decides which elements can be used again
  const slots = assignSlots(drawn.current.slots, keys, isEnabled && drawn.current.content === content);
  useLayoutEffect(() => {
    drawn.current = { content, slots };
  });
  return slots;
}
