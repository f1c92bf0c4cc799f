/*
 * Checks that one row which throws while rendering does not take the list down with it.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { EntityList } from './entity-list.tsx';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

function Row({ name }: { name: unknown }) {
  return <p>{name as string}</p>;
}

it('leaves the other rows in reach of one that cannot be drawn', () => {
  // React logs errors thrown in rendering, which would clutter the test's output.
  vi.spyOn(console, 'error').mockReturnValue();
  // Without a height, the list has no row in view.
  vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(100);
  // React cannot render a plain object as a child, so the second row throws; its key, 'row-1', is
  // expected in its place.
  const items = [{ name: 'Garden' }, { name: { not: 'a text' } }, { name: 'Shed' }];
  const getKey = (item: (typeof items)[number]) => `row-${items.indexOf(item)}`;
  render(<EntityList items={items} getKey={getKey} renderItem={({ name }) => <Row name={name} />} />);
  for (const text of ['Garden', 'row-1', 'Shed']) expect(screen.getByText(text)).toBeTruthy();
});
