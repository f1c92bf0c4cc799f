import { act, cleanup, render } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { LongList } from './LongList.tsx';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const list = (length: number, selectedRow?: number) => (
  <LongList rowHeight={20} selectedRow={selectedRow}>
    {Array.from({ length }, (_, row) => (
      <i key={row}>{row}</i>
    ))}
  </LongList>
);

it('leaves a list of ordinary length as it is', () => {
  const { container } = render(list(100));
  expect(container.querySelectorAll(':scope > i')).toHaveLength(100);
});

it('draws what is selected, and the list down to where the view has come, and keeps the room of the rest', () => {
  const approaches = new Map<Element, () => void>();
  vi.stubGlobal('IntersectionObserver', function observer(tell: (entries: object[]) => void) {
    const observe = (place: Element) => approaches.set(place, () => tell([{ isIntersecting: true }]));
    return { observe, disconnect: () => undefined };
  });
  const { container, rerender } = render(list(220));
  const drawn = () => Array.from(container.children, (part) => part.childElementCount);
  expect(drawn()).toEqual([50, 0, 0, 0, 0]);
  expect((container.lastElementChild as HTMLElement).style.height).toBe('400px');
  rerender(list(220, 219));
  expect(drawn()).toEqual([50, 0, 0, 0, 20]);
  act(() => approaches.get(container.children[2]!)!());
  rerender(list(220));
  expect(drawn()).toEqual([50, 50, 50, 0, 0]);
});
