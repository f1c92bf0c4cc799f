import { useLayoutEffect, useRef } from 'react';

/** By the key of a row, the key of the element that draws it. */
export type Slots = ReadonlyMap<string, string>;

/**
 * A row keeps its element while it is drawn. New rows may take over the elements of those that left: changing their
 * texts is much faster than building and styling them anew. That of the keyboard's row may hold the focus, and is
 * never handed on.
 */
export function assignSlots(before: Slots, keys: readonly string[], mayReuse: boolean, activeKey?: string): Slots {
  const hasLeft = (key: string) => key !== activeKey && !keys.includes(key);
  const freed = mayReuse ? [...before].filter(([key]) => hasLeft(key)).map(([, slot]) => slot) : [];
  const taken = new Set(before.values());
  const newSlot = (name: string): string => (taken.has(name) ? newSlot(`${name} `) : name);
  return new Map(keys.map((key) => [key, before.get(key) ?? freed.shift() ?? newSlot(key)]));
}

interface View {
  scrollKey?: string;
  activeKey?: string;
}

/**
 * Elements pass from row to row when the list shows another view, or after a jump, which leaves at most the keyboard's
 * row. Never because the `content` of the same view has changed under the user's hand.
 */
export function useRowSlots(view: View, content: unknown, keys: readonly string[], isEnabled: boolean): Slots {
  const { scrollKey, activeKey } = view;
  const drawn = useRef<View & { content?: unknown; slots: Slots }>({ slots: new Map() });
  /* oxlint-disable react/refs -- what stands in the page decides which elements can be used again */
  const before = drawn.current;
  const isJump = before.content === content && keys.filter((key) => before.slots.has(key)).length <= 1;
  const mayReuse = isEnabled && (isJump || before.scrollKey !== scrollKey);
  const slots = assignSlots(before.slots, keys, mayReuse, before.activeKey);
  /* oxlint-enable react/refs */
  useLayoutEffect(() => {
    drawn.current = { scrollKey, activeKey, content, slots };
  });
  return slots;
}
