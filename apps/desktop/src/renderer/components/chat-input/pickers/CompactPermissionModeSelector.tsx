/*
 * Shows the permission mode as a button that opens a drawer with the modes to choose from. The
 * button and the list both read a local copy of the mode, so a tap is visible before the parent
 * has passed the new value down. A pick sets that copy, tells the parent and closes the drawer; a
 * changed prop overwrites the copy.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';
import { cn, Drawer, DrawerContent, DrawerHeader, DrawerTitle, DrawerTrigger } from '@velto/ui';
import { Check } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { MODE_KEYS, MODE_TINTS, ModeIcon } from './permission-modes.tsx';

interface CompactPermissionModeSelectorProps {
  permissionMode: PermissionMode;
  /**
   * The modes offered, in this order; all of PERMISSION_MODE_ORDER when absent.
   */
  modes?: readonly PermissionMode[];
  onPermissionModeChange?: (mode: PermissionMode) => void;
}

export function CompactPermissionModeSelector(props: CompactPermissionModeSelectorProps) {
  const { permissionMode, modes = PERMISSION_MODE_ORDER, onPermissionModeChange } = props;
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  const [shown, setShown] = useState(permissionMode);
  const [known, setKnown] = useState(permissionMode);
  // Compares with the prop last seen, not with the mode shown. After a tap on 'safe' under the
  // prop 'ask', shown is 'safe' and known still 'ask', so a render with the old prop does not undo
  // the pick. Setting state during render makes React start over before it paints, and updating
  // known keeps that from looping.
  if (known !== permissionMode) {
    setKnown(permissionMode);
    setShown(permissionMode);
  }
  const pick = (mode: PermissionMode) => {
    setShown(mode);
    onPermissionModeChange?.(mode);
    setOpen(false);
  };
  return (
    <Drawer open={isOpen} onOpenChange={setOpen}>
      <DrawerTrigger>
        <button
          type="button"
          aria-label={`${t('mode.permissionMode')}: ${t(MODE_KEYS[shown].name)}`}
          className={cn('flex h-9 items-center gap-1.5 rounded-md px-3 font-medium', MODE_TINTS[shown])}
        >
          <ModeIcon mode={shown} />
          {t(MODE_KEYS[shown].short)}
        </button>
      </DrawerTrigger>
      <DrawerContent>
        <DrawerHeader>
          <DrawerTitle>{t('mode.permissionMode')}</DrawerTitle>
        </DrawerHeader>
        <ul className="px-2 pb-4">
          {modes.map((mode) => (
            <li key={mode}>
              <button
                type="button"
                aria-pressed={mode === shown}
                className={cn(
                  'flex w-full items-start gap-3 rounded-lg px-3 py-3 text-left',
                  mode === shown && 'bg-fill-2',
                )}
                onClick={() => pick(mode)}
              >
                <ModeIcon mode={mode} className="mt-0.5 size-4" />
                <span className="flex-1">
                  <span className="block font-medium">{t(MODE_KEYS[mode].name)}</span>
                  <span className="text-muted">{t(MODE_KEYS[mode].description)}</span>
                </span>
                {mode === shown && <Check className="size-4 shrink-0" />}
              </button>
            </li>
          ))}
        </ul>
      </DrawerContent>
    </Drawer>
  );
}
