/*
 * Draws the menu that hides or ends a browser window. The open state lives here but has two
 * sources: the user, through change, and the toolbar, through its force-close event. Requests are
 * handed to attempt as promises, so the parent decides how a failure is shown.
 */
import { DropdownMenu, StyledDropdownMenuContent, StyledDropdownMenuItem } from '@velto/ui';
import { CircleX, EyeOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BrowserToolbarApi } from '../../shared/browser-toolbar.ts';
import { MoreMenuTrigger } from '../components/ui/lists/more-menu-trigger.tsx';

interface WindowMenuProps {
  toolbar: BrowserToolbarApi;
  /** Shows the failure of a request. */
  attempt(request: Promise<void>): void;
}

export function WindowMenu({ toolbar, attempt }: WindowMenuProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // Sets the state directly, since the toolbar began this close and change would send it a request
  // in return.
  useEffect(() => toolbar.onForceCloseMenu(() => setOpen(false)), [toolbar]);
  // Runs for both directions: opening sends true to setMenuGeometry, closing sends false.
  const change = (open: boolean) => {
    setOpen(open);
    attempt(toolbar.setMenuGeometry(open));
  };
  return (
    <DropdownMenu open={isOpen} onOpenChange={change}>
      <MoreMenuTrigger side="bottom" />
      <StyledDropdownMenuContent align="end">
        <StyledDropdownMenuItem onClick={() => attempt(toolbar.hideWindow())}>
          <EyeOff />
          {t('browser.hideWindow')}
        </StyledDropdownMenuItem>
        <StyledDropdownMenuItem variant="destructive" onClick={() => attempt(toolbar.closeWindowEntirely())}>
          <CircleX />
          {t('browser.terminate')}
        </StyledDropdownMenuItem>
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
