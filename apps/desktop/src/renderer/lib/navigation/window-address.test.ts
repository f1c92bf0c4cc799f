/*
 * Writes panels, focus and settings scope into a query text and reads them back, so that a change
 * to one direction alone fails here. Further cases pin what is taken from a saved address, from
 * widths out of range and from folder names with characters that the format itself uses.
 */
import { buildCompoundRoute, parseCompoundRoute } from '../../../shared/route-parser.ts';
import { routes } from '../../../shared/routes.ts';
import { describe, expect, it } from 'vitest';
import { readAddress, readSettingsScope, workspaceAddress, writeAddress } from './window-address.ts';

const chat = { route: 'allSessions/session/a', proportion: 0.6 };
const list = { route: 'flagged', proportion: 0.4 };

describe('the address of a window', () => {
  // A lone panel needs the proportion 1: only its route is written, and the reader fills in the
  // full width.
  it.each([
    ['one panel', { panels: [{ ...chat, proportion: 1 }], focusedIndex: 0 }],
    ['several panels, with their widths and the focused one', { panels: [chat, list], focusedIndex: 1 }],
  ])('leads back to %s', (_name, shown) => {
    const search = writeAddress('?workspaceId=w', { ...shown, workspaceSlug: 'shop' });
    expect(readAddress(search)).toEqual(shown);
    expect(readSettingsScope(writeAddress(search, { ...shown, settingsScope: 'workspace' }))).toBe('workspace');
    expect(new URLSearchParams(search).get('workspaceId')).toBe('w');
  });

  it('takes up what a workspace showed last, and not what another one in a folder of the same name did', () => {
    const saved = writeAddress('?focused=true', { workspaceId: 'w', panels: [chat], focusedIndex: 0 });
    expect(workspaceAddress('w', saved)).toBe('?workspaceId=w&route=allSessions%2Fsession%2Fa');
    expect(workspaceAddress('other', saved)).toBe('?workspaceId=other');
  });

  it('reads routes that carry no usable width', () => {
    // Without a number after a colon the whole piece is the route. The 7 is cut off as a number,
    // but lies outside 0 to 1 and so counts as 0.
    const { panels } = readAddress('?panels=allSessions,settings:abc,flagged:7');
    expect(panels).toEqual([
      { route: 'allSessions', proportion: 0 },
      { route: 'settings:abc', proportion: 0 },
      { route: 'flagged', proportion: 0 },
    ]);
  });
});

it.each(['Why? Because', 'plan, then do', '50% off: 1', 'a&b #1'])('opens what lies in a folder named "%s"', (name) => {
  const { skills, flow, colleagues } = routes.view;
  // Several panels make the reader split at commas once the query is decoded, so a bare comma in
  // `plan, then do` would cut its route in two.
  const panels = [skills(name), flow(name), colleagues(name)].map((route) => ({ route, proportion: 0.3 }));
  const read = readAddress(writeAddress('', { panels, focusedIndex: 0 })).panels;
  expect(read.map(({ route }) => parseCompoundRoute(route)?.details?.id)).toEqual([name, name, name]);
  expect(read.map(({ route }) => buildCompoundRoute(parseCompoundRoute(route)!))).toEqual(
    panels.map(({ route }) => route),
  );
});
