/*
 * Types the key script, which reports 'close' beside the shell's shortcuts.
 */
import type { Shortcut } from '../types.ts';

export default function takeKeys(isMac: boolean, onShortcut: (shortcut: Shortcut | 'close') => void): void;
