import type { PermissionMode } from '@velto/shared/permissions/mode-types';
import type { RefObject } from 'react';
import { useAction } from '../../../actions/registry.tsx';
import { useOptionalAppShellContext } from '../../../context/AppShellContext.tsx';
import { getNextPermissionMode } from '../../../lib/sessions/permission-modes.ts';
import { CompactPermissionModeSelector } from '../pickers/CompactPermissionModeSelector.tsx';
import { PermissionModeDropdown } from '../pickers/PermissionModeDropdown.tsx';

interface ModeControlProps {
  /** The composer whose message field takes the key. */
  composer: RefObject<HTMLElement | null>;
  isCompact?: boolean;
  permissionMode: PermissionMode;
  /** Those on offer, if not all. */
  modes?: readonly PermissionMode[];
  onPermissionModeChange: (mode: PermissionMode) => void;
}

/** In an InputContainer it stands in the same box, on a canvas right before it. */
const isAsked = (composer: Element): boolean =>
  Boolean(composer.closest('[data-composer]')?.parentElement?.querySelector('[data-asks]'));

/** The mode of one message field, as a button and as the key in it. */
export function ModeControl({ composer, isCompact, ...mode }: ModeControlProps) {
  const enabledModes = useOptionalAppShellContext()?.enabledModes ?? [];
  const { permissionMode, modes = enabledModes, onPermissionModeChange } = mode;
  useAction('chat.cyclePermissionMode', () => onPermissionModeChange(getNextPermissionMode(permissionMode, modes)), {
    enabled: () => {
      const { current } = composer;
      // Who goes back to a request above, to answer it, must not let the agent run unasked instead.
      return Boolean(current?.contains(document.activeElement)) && !isAsked(current!);
    },
  });
  return isCompact ? <CompactPermissionModeSelector {...mode} /> : <PermissionModeDropdown {...mode} />;
}
