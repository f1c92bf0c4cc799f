import { atom } from 'jotai';
import type { FrameMembers } from '../context/AppShellContext.tsx';

/** Filled by whoever draws these dialogs; screens and links reach them through the shell context. */
export const entityOpenersAtom = atom<Pick<FrameMembers, 'openAddSource' | 'openAddSkill' | 'openAddAutomation'>>({});

/** The shell steps back while something fills the window. */
export const fullscreenOverlayOpenAtom = atom(false);
export const shareManagerOpenAtom = atom(false);

/** A settings page and its section. */
export type SettingsFocus = 'ai.connections' | null;

/** A request, not a route: the page that knows the section scrolls there and clears it. */
export const settingsFocusAtom = atom<SettingsFocus>(null);
