import type { SourceType } from '@velto/shared/sources/types';
import { atom } from 'jotai';
import { settingsScopeAtom } from './shell.ts';

/** Each new request opens the small chat in which the user describes what an agent should add. */
export const addEntityAtom = atom<{ kind: 'source' | 'skill' | 'automation'; sourceType?: SourceType } | null>(null);

/** The shell steps back while something fills the window. */
export const fullscreenOverlayOpenAtom = atom(false);
export const shareManagerOpenAtom = atom(false);

/** A settings page and its section. */
export type SettingsFocus = 'ai.connections' | null;

const requestedSectionAtom = atom<SettingsFocus>(null);

/**
 * A request, not a route: the page that knows the section scrolls there and clears it. In the workspace's settings the
 * same page has no such section.
 */
export const settingsFocusAtom = atom(
  (get) => get(requestedSectionAtom),
  (_get, set, focus: SettingsFocus) => {
    if (focus) set(settingsScopeAtom, 'app');
    set(requestedSectionAtom, focus);
  },
);

/** A label that was just added in a composer. Its badge opens, if the label takes a value. */
export const addedLabelAtom = atom<{ sessionId: string; labelId: string } | null>(null);
