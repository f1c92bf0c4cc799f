import { act, cleanup, renderHook } from '@testing-library/react';
import type { LoadedSkill } from '@velto/shared/skills/types';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { extractBadges } from '../text/mentions.ts';
import { clearIconCaches, loadSkillIcon, useEntityIcon, useWorkspaceIcons } from './index.ts';

let files: Record<string, string>;
const readWorkspaceImage = vi.fn();
beforeEach(() => {
  files = {};
  readWorkspaceImage.mockReset().mockImplementation(async (_id, path) => files[path] ?? null);
  vi.stubGlobal('desktopAPI', { readWorkspaceImage });
});
afterEach(() => {
  cleanup();
  clearIconCaches();
  document.documentElement.style.removeProperty('--foreground');
});

const request = { workspaceId: 'w', entityType: 'skill', identifier: 'x', iconDir: 'skills/x' } as const;
const skill = (icon?: string) => ({ slug: 'x', source: 'workspace', metadata: { name: 'X', icon } }) as LoadedSkill;
const decode = (url = ',') => Buffer.from(url.split(',')[1] ?? '', 'base64').toString();

it('shares the reads, prefers the SVG, and follows the theme and a changed file', async () => {
  files = { 'skills/x/icon.png': 'data:png', 'skills/x/icon.svg': '<svg><title>é</title></svg>' };
  const { result } = renderHook(() => [useEntityIcon(request), useEntityIcon(request)]);
  await expect.poll(() => decode(result.current[1]?.value)).toContain('<title>é</title>');
  expect(readWorkspaceImage).toHaveBeenCalledTimes(4);
  document.documentElement.style.setProperty('--foreground', 'white');
  await expect.poll(() => decode(result.current[0]?.value)).toContain('fill="white"');
  delete files['skills/x/icon.svg'];
  act(clearIconCaches);
  await expect.poll(() => result.current[0]?.value).toBe('data:png');
});

it('takes the setting before the cache, and keeps no read that a change has overtaken', async () => {
  files = { 'skills/x/icon.png': 'data:old' };
  const overtaken = loadSkillIcon(skill(), 'w');
  clearIconCaches();
  await overtaken;
  files = { 'skills/x/icon.png': 'data:new' };
  expect(await loadSkillIcon(skill(), 'w')).toBe('data:new');
  expect(await loadSkillIcon(skill('🚀'), 'w')).toBe('emoji:🚀');
});

it.each([
  ['<svg></svg>', '<svg fill="#888888"></svg>'],
  [`<svg>${' '.repeat(20_000)}</svg>`, ''],
])('gives a badge only a small icon, in grey (%#)', async (svg, expected) => {
  files = { 'skills/x/icon.svg': svg };
  await loadSkillIcon(skill(), 'w');
  const [badge] = extractBadges('[skill:x]', [skill()], [], 'slug', 'w');
  expect(badge).toMatchObject({ label: 'X', rawText: '[skill:slug:x]', start: 0, end: 9 });
  expect(decode(badge?.iconDataUrl)).toBe(expected);
});

it.each([
  ['cannot be read', () => Promise.reject(new Error('refused'))],
  ['never comes', () => new Promise(() => {})],
])('shows the other workspaces when the icon of one %s', async (what, readFirst) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  files = { 'icon.png': 'data:png' };
  readWorkspaceImage.mockImplementationOnce(readFirst);
  const list = ['a', 'b'].map((id) => ({ id, iconUrl: `file:///What now?/${id}/icon.png?${what}` }));
  const { result } = renderHook(() => useWorkspaceIcons(list));
  await expect.poll(() => [...result.current]).toEqual([['b', 'data:png']]);
});
