import {
  DropdownMenu,
  DropdownMenuTrigger,
  IconButton,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
} from '@velto/ui';
import { CircleX, Ellipsis, EyeOff } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { BrowserToolbarApi } from '../../shared/browser-toolbar.ts';

interface WindowMenuProps {
  toolbar: BrowserToolbarApi;
  /** Shows the failure of a request. */
  attempt(request: Promise<void>): void;
}

export function WindowMenu({ toolbar, attempt }: WindowMenuProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  useEffect(() => toolbar.onForceCloseMenu(() => setOpen(false)), [toolbar]);
  const change = (open: boolean) => {
    setOpen(open);
    attempt(toolbar.setMenuGeometry(open));
  };
  return (
    <DropdownMenu open={isOpen} onOpenChange={change}>
      <DropdownMenuTrigger>
        <IconButton label={t('common.more')} side="bottom">
          <Ellipsis />
        </IconButton>
      </DropdownMenuTrigger>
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
