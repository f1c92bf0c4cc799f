import type { SourceType } from '@velto/shared/sources/types';
import { atom } from 'jotai';

/** Each new request opens the small chat in which the user describes what an agent should add. */
export const addEntityAtom = atom<{ kind: 'source' | 'skill' | 'automation'; sourceType?: SourceType } | null>(null);

/** The shell steps back while something fills the window. */
export const fullscreenOverlayOpenAtom = atom(false);
export const shareManagerOpenAtom = atom(false);

/** A settings page and its section. */
export type SettingsFocus = 'ai.connections' | null;

/** A request, not a route: the page that knows the section scrolls there and clears it. */
export const settingsFocusAtom = atom<SettingsFocus>(null);

/** A label that was just added in a composer. Its badge opens, if the label takes a value. */
export const addedLabelAtom = atom<{ sessionId: string; labelId: string } | null>(null);
