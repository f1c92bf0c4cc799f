/*
 * Shows the permission mode as a toolbar button with a hint and opens a menu to change it. The
 * mode is fully controlled by the parent: a pick is handed to the callback, and the button and the
 * marked item change once the new prop comes back. Texts, colours and icons are looked up by mode
 * in the shared tables.
 */
import { PERMISSION_MODE_ORDER, type PermissionMode } from '@velto/shared/permissions/mode-types';
import {
  cn,
  DropdownMenu,
  DropdownMenuLabel,
  DropdownMenuRadioGroup,
  DropdownMenuTrigger,
  Hint,
  StyledDropdownMenuContent,
  StyledDropdownMenuRadioItem,
} from '@velto/ui';
import { ChevronDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useHotkeyLabel } from '../../../actions/registry.tsx';
import { MODE_KEYS, MODE_TINTS, ModeIcon } from './permission-modes.tsx';

/** In a narrow toolbar some languages' whole names would leave the model no room. */
function ModeName({ mode }: { mode: PermissionMode }) {
  const { t } = useTranslation();
  const [name, short] = [t(MODE_KEYS[mode].name), t(MODE_KEYS[mode].short)];
  // With equal texts one is enough. Otherwise both are rendered and the toolbar's width hides one
  // through container queries: the whole name shows from the lg width on, the short one below it.
  // No width has to be measured in code for this.
  if (name === short) return name;
  return (
    <>
      <span className="@max-lg/toolbar:hidden">{name}</span>
      <span className="@lg/toolbar:hidden">{short}</span>
    </>
  );
}

interface PermissionModeDropdownProps {
  permissionMode: PermissionMode;
  /**
   * Limits and orders the items in the menu. The button does not depend on it and shows the
   * current mode even if the list leaves that out.
   */
  modes?: readonly PermissionMode[];
  onPermissionModeChange: (mode: PermissionMode) => void;
}

export function PermissionModeDropdown({
  permissionMode,
  modes = PERMISSION_MODE_ORDER,
  onPermissionModeChange,
}: PermissionModeDropdownProps) {
  const { t } = useTranslation();
  // The lookup may give null where the action has no hotkey to show, while the hint is given
  // undefined for that case.
  const hotkey = useHotkeyLabel('chat.cyclePermissionMode') ?? undefined;
  // This is a translation key and still has to go through t. The button's aria-label uses the
  // whole name even where the visible text is the short one.
  const { name } = MODE_KEYS[permissionMode];
  // The hint wraps the span and the menu's trigger wraps the button, so the two do not have to
  // share one element.
  return (
    <DropdownMenu>
      <Hint label={t('mode.permissionMode')} hotkey={hotkey}>
        <span className="flex shrink-0">
          <DropdownMenuTrigger>
            <button
              type="button"
              data-tutorial="permission-mode-dropdown"
              aria-label={`${t('mode.permissionMode')}: ${t(name)}`}
              className={cn(
                'flex h-7 items-center gap-1.5 rounded-md pr-2 pl-2.5 font-medium whitespace-nowrap hover:brightness-95 dark:hover:brightness-115',
                MODE_TINTS[permissionMode],
              )}
            >
              <ModeIcon mode={permissionMode} />
              <ModeName mode={permissionMode} />
              <ChevronDown className="size-3 opacity-60 @max-md/panel:hidden" />
            </button>
          </DropdownMenuTrigger>
        </span>
      </Hint>
      <StyledDropdownMenuContent side="top" sideOffset={8} minWidth="w-82">
        <DropdownMenuLabel>{t('mode.permissionMode')}</DropdownMenuLabel>
        <DropdownMenuRadioGroup
          value={permissionMode}
          onValueChange={(mode) => onPermissionModeChange(mode as PermissionMode)}
        >
          {modes.map((mode) => (
            <StyledDropdownMenuRadioItem
              key={mode}
              value={mode}
              data-tutorial={`permission-mode-${mode}`}
              icon={<ModeIcon mode={mode} className="mt-[3px]" />}
              description={t(MODE_KEYS[mode].description)}
            >
              {t(MODE_KEYS[mode].name)}
            </StyledDropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
