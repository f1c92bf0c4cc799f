/*
 * Opens a panel in which a session can be renamed and its files are listed. The title field holds
 * what was typed apart from the stored name, and three paths lead to the same rename: a pause in
 * typing, leaving the field, and the last save. The panel's content is built once and put into
 * either the drawer or the popover.
 */
import { Drawer, DrawerContent, DrawerHeader, DrawerTitle, DrawerTrigger, type TriggerElement } from '@velto/ui';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAppShellContext, useSession } from '../../context/AppShellContext.tsx';
import { isLeft } from '../../lib/focus/field-focus.ts';
import { useLastSave } from '../../lib/use-last-save.ts';
import { useLatest } from '../../lib/use-latest.ts';
import { SessionFilesSection } from '../files/SessionFilesSection.tsx';
import { Input } from '../ui/input.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../ui/popover.tsx';

const RENAME_DELAY_MS = 500;

function TitleField({ sessionId }: { sessionId: string }) {
  const { t } = useTranslation();
  const { onRenameSession } = useAppShellContext();
  const name = useSession(sessionId)?.name ?? '';
  // Undefined means untouched, and the field then follows the stored name. An empty string is an
  // edit and keeps the field empty.
  const [typed, setTyped] = useState<string>();
  // A title of only spaces, or one equal to the stored name after trimming, causes no rename. "
  // Plan " is saved as "Plan".
  const apply = useLatest(() => {
    const title = typed?.trim();
    if (title && title !== name) onRenameSession(sessionId, title);
  });
  // Each edit clears the timer before it. Letters typed at 0 and 300 ms lead to one rename at 800
  // ms. The function is fetched when the timer fires, not when it is set.
  useEffect(() => {
    const timer = setTimeout(() => apply()(), RENAME_DELAY_MS);
    return () => clearTimeout(timer);
  }, [typed, apply]);
  useLastSave(() => {
    apply()();
    return true;
  });
  // Does not wait for the pause. Dropping the typed text lets the stored name show again, also
  // after the field was emptied.
  const leave = () => {
    apply()();
    setTyped(undefined);
  };
  return (
    <label className="flex flex-col gap-1.5 p-3">
      <span className="text-muted text-sm font-medium">{t('chat.title')}</span>
      <Input
        value={typed ?? name}
        placeholder={t('session.enterSessionName')}
        onChange={({ target }) => setTyped(target.value)}
        onBlur={(event) => isLeft(event) && leave()}
      />
    </label>
  );
}

interface SessionInfoPopoverProps {
  sessionId: string;
  trigger: TriggerElement;
  side?: 'top' | 'bottom';
}

/** A popover, or a drawer in a narrow window. Closing it returns to the composer. */
export function SessionInfoPopover({ sessionId, trigger, side = 'top' }: SessionInfoPopoverProps) {
  const { t } = useTranslation();
  const { isCompactMode } = useAppShellContext();
  const folder = useSession(sessionId)?.sessionFolderPath;
  const [open, setOpen] = useState(false);
  // The key gives each session its own title field, so text typed for one can't be saved as the
  // name of another.
  const content = (
    <>
      <TitleField key={sessionId} sessionId={sessionId} />
      <SessionFilesSection sessionId={sessionId} sessionFolderPath={folder} className="border-line border-t p-1.5" />
    </>
  );
  return isCompactMode ? (
    <Drawer open={open} onOpenChange={setOpen}>
      <DrawerTrigger>{trigger}</DrawerTrigger>
      <DrawerContent className="max-h-[min(82%,42rem)]">
        <DrawerHeader>
          <DrawerTitle>{t('chat.sessionInfo')}</DrawerTitle>
        </DrawerHeader>
        {content}
      </DrawerContent>
    </Drawer>
  ) : (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger>{trigger}</PopoverTrigger>
      <PopoverContent
        side={side}
        align="end"
        sideOffset={6}
        initialFocus={false}
        aria-label={t('chat.sessionInfo')}
        className="flex max-h-[460px] w-[360px] flex-col p-0"
      >
        {content}
      </PopoverContent>
    </Popover>
  );
}
