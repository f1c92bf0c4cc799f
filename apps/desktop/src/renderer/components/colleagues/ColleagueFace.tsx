/*
 * Shows a colleague's icon together with the means to change it. An icon that is a picture's path
 * is drawn as an avatar, anything else stands in a field for one emoji, and a camera button lies
 * over either. The emoji goes through the save function of the props, while a chosen picture goes
 * straight to the desktop API with its path.
 */
import type { Colleague } from '@velto/shared/colleagues/types';
import { IconButton } from '@velto/ui';
import { Camera, User } from 'lucide-react';
import { useState, type ChangeEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { useIsWorkElsewhere } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { useSavedField } from '../info/use-saved-field.ts';
import { failWith } from '../ui/show-failure.ts';
import { ColleagueAvatar, hasPicture, isFace } from './ColleagueAvatar.tsx';
import type { SaveColleague } from './use-colleague-saving.ts';

interface ColleagueFaceProps {
  colleague: Colleague;
  workspaceId: string;
  save: SaveColleague;
}

/**
 * An empty field is valid and saves an empty icon. Text that is neither empty nor a face yields
 * undefined instead of a change.
 */
function EmojiField({ colleague, save }: ColleagueFaceProps) {
  const { t } = useTranslation();
  // Any other text would be taken for a picture's path, and this field would be gone for good.
  const field = useSavedField(colleague.icon ?? '', (icon) =>
    save(() => (!icon || isFace(icon) ? { icon } : undefined)),
  );
  // A length would count code units, and cut a joined emoji in half.
  const keepLastCharacter = (event: ChangeEvent<HTMLInputElement>) => {
    // The segmenter splits by visible characters: a thumbs up in a skin colour has a length of 4
    // but is one segment.
    const characters = [...new Intl.Segmenter().segment(event.target.value)];
    // The last one is kept, so an emoji typed behind the old one replaces it. The input is
    // rewritten before the event is passed on, so that the handler finds the shortened text there.
    if (characters.length > 1) event.target.value = characters.at(-1)!.segment;
    field.onChange(event);
  };
  return (
    <>
      <input
        {...field}
        aria-label={t('colleagues.icon')}
        onChange={keepLastCharacter}
        className="peer bg-fill-2 size-14 rounded-full text-center text-[26px]"
      />
      {!field.value && <User className="text-faint pointer-events-none absolute inset-4 size-6 peer-focus:hidden" />}
    </>
  );
}

export function ColleagueFace(props: ColleagueFaceProps) {
  const { colleague, workspaceId } = props;
  const { t } = useTranslation();
  // The dialog names a file of this machine, which a server elsewhere can't read.
  const canChoose = !useIsWorkElsewhere();
  const [isBusy, setBusy] = useState(false);
  const choose = async () => {
    // A dialog that is closed without a choice gives no path, and the button never becomes busy.
    const [path] = await desktopApi().openFileDialog();
    if (!path) return;
    // The button is disabled only while the picture is being set. It is freed after a failure too,
    // which then goes on to the catch of the click handler.
    setBusy(true);
    await desktopApi()
      .setColleagueAvatar(workspaceId, colleague.id, path)
      .finally(() => setBusy(false));
  };
  return (
    <div className="group relative shrink-0">
      {hasPicture(colleague) ? (
        <ColleagueAvatar colleague={colleague} workspaceId={workspaceId} className="size-14" />
      ) : (
        <EmojiField {...props} />
      )}
      {canChoose && (
        <IconButton
          icon={<Camera />}
          label={t('colleagues.choosePicture')}
          disabled={isBusy}
          className="bg-popover ring-line-strong hover:bg-popover absolute -right-1 -bottom-1 size-6 rounded-full opacity-0 ring-1 group-focus-within:opacity-100 group-hover:opacity-100 pointer-coarse:opacity-100 [&>svg]:size-3.5"
          onClick={() => void choose().catch(failWith(t('colleagues.avatarFailed')))}
        />
      )}
    </div>
  );
}
