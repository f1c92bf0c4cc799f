/*
 * Shows the icon and name of the open canvas in a pill, whose popover lists the canvases, starts a
 * new one, and edits or deletes the current one. A single state picks the menu, the create dialog
 * or the delete dialog, so no two of them are open together. Names, icons and block counts come
 * from the list in useCanvasList, so a saved name or icon is followed by a refresh. The
 * instructions are read from the canvas in useAir instead and go through its own setter.
 */
import type { AirCanvasSummary } from '@velto/shared/air/spec';
import { cn } from '@velto/ui';
import { Check, Plus, Trash2, Waypoints } from 'lucide-react';
import { useRef, useState, type Ref } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { useSavedField } from '../../../info/use-saved-field.ts';
import { shrinkPicture } from '../../../../lib/shrink-picture.ts';
import { Input } from '../../../ui/input.tsx';
import { NameDialog } from '../../../ui/name-dialog.tsx';
import { PictureButton } from '../../../ui/picture-button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../../ui/popover.tsx';
import { showFailure } from '../../../ui/show-failure.ts';
import { Textarea } from '../../../ui/textarea.tsx';
import { useAir, useAirActions, useCanvasList } from '../../air-context.ts';
import { DeleteCanvasDialog } from '../dialogs/DeleteCanvasDialog.tsx';
import { PillButton } from './Pill.tsx';

const ICONS = ['💡', '🚀', '📚', '🧪', '🎨', '📈', '🛠️', '✍️', '🌱'];
/**
 * The svg rules reach direct children only, such as the plus, check and bin icons of these rows.
 */
const ROW =
  'hover:bg-fill-2 flex h-8 w-full shrink-0 items-center gap-2 rounded-md px-2 text-left [&>svg]:size-4 [&>svg]:shrink-0';

/** The file can come from elsewhere: nothing may be loaded by being shown. */
const isPicture = (icon = ''): boolean => /^data:image\/(?:webp|png|jpeg);base64,/.test(icon);

/**
 * Without an icon the default mark is shown, a data URL of an accepted image type becomes an img,
 * and anything else is text. An ordinary web address thus ends up as truncated text and is never
 * requested.
 */
function CanvasIcon({ icon }: { icon?: string }) {
  if (!icon) return <Waypoints className="text-muted size-4 shrink-0" />;
  if (isPicture(icon)) return <img src={icon} alt="" className="size-4 shrink-0 rounded-xs object-contain" />;
  return <span className="w-4 shrink-0 truncate text-center">{icon}</span>;
}

/** An icon goes to every window with the list of canvases, and is cut off there like any name. */
const LONGEST_ICON = 2000;

async function readIcon(file: File): Promise<string> {
  // Promise.all keeps the order of its input, so the pictures are tried from the largest edge
  // down. One edge that fails to shrink rejects the whole read.
  const pictures = await Promise.all([32, 24, 16].map((edge) => shrinkPicture(file, edge)));
  // With 2600 characters at edge 32 and 1700 at edge 24, the second is taken; exactly 2000 still
  // fits. If even the smallest is too long, the result is an empty string.
  return pictures.find(({ length }) => length <= LONGEST_ICON) ?? '';
}

/**
 * Only the row of the open canvas gets the ref. The popover uses it as its initial focus, so the
 * menu starts at that row even in a list that has to scroll.
 */
function CanvasRows({ current, onDone }: { current: Ref<HTMLButtonElement>; onDone: () => void }) {
  const { t } = useTranslation();
  const { canvases, canvasId, switchCanvas } = useCanvasList();
  const open = (id: string) => {
    // Closes the menu before the switch; a click on the canvas that is already open takes the same
    // path.
    onDone();
    switchCanvas(id);
  };
  return (
    <div className="flex max-h-56 flex-col overflow-y-auto">
      {canvases.map(({ id, name, icon, blockCount }) => (
        <button
          key={id}
          ref={id === canvasId ? current : undefined}
          type="button"
          aria-current={id === canvasId}
          className={ROW}
          onClick={() => open(id)}
        >
          <CanvasIcon icon={icon} />
          <span className="flex-1 truncate">{name || t('air.canvases.untitled')}</span>
          {id === canvasId && <Check className="text-muted" />}
          <span className="text-faint tabular min-w-4 text-right text-sm">{blockCount}</span>
        </button>
      ))}
    </div>
  );
}

/**
 * Has to be mounted with the canvas id as its key, as AirCanvasPill does: the field state then
 * starts afresh for another canvas, and half-typed text can't carry over to it.
 */
function CanvasFields({ canvas: { id, name = '', icon } }: { canvas: AirCanvasSummary }) {
  const { t } = useTranslation();
  const { workspaceId, canvas, setCanvasInstructions } = useAir();
  const { refresh } = useCanvasList();
  const api = desktopApi();
  // The list has its own copy of the name, so it is fetched again once the rename is through. A
  // name of nothing but spaces is trimmed to an empty one, which the rows show as untitled.
  const nameField = useSavedField(name, (text) => api.renameAirCanvas(workspaceId, id, text.trim()).then(refresh));
  // The async wrapper gives the field a promise here as well, and turns an error thrown by the
  // setter into a rejection.
  const instructions = useSavedField(canvas.instructions ?? '', async (text) => setCanvasInstructions(text));
  // Null takes the icon away; a click on the emoji that is already chosen sends it.
  const setIcon = (next: string | null) => void api.setAirCanvasIcon(workspaceId, id, next).then(refresh, showFailure);
  return (
    <div className="border-line my-1.5 flex flex-col gap-2 border-y px-2 pt-2 pb-3">
      <h3 className="text-faint text-sm font-medium">{t('air.canvases.thisCanvas')}</h3>
      <Input {...nameField} aria-label={t('common.name')} placeholder={t('air.canvases.untitled')} />
      <div role="group" aria-label={t('air.canvases.icon')} className="flex justify-between">
        {ICONS.map((emoji) => (
          <button
            key={emoji}
            type="button"
            aria-pressed={emoji === icon}
            className="hover:bg-fill-2 aria-pressed:bg-accent/15 size-7 rounded-sm"
            onClick={() => setIcon(emoji === icon ? null : emoji)}
          >
            {emoji}
          </button>
        ))}
        <PictureButton
          label={t('air.canvases.picture')}
          className={cn('size-7', isPicture(icon) && 'bg-accent/15')}
          read={readIcon}
          onChange={setIcon}
        />
      </div>
      <Textarea
        {...instructions}
        aria-label={t('air.canvases.instructions')}
        placeholder={t('air.canvases.instructions')}
        className="max-h-40"
      />
    </div>
  );
}

function AirCanvasCreateDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation();
  const { workspaceId } = useAirActions();
  const { switchCanvas } = useCanvasList();
  // The new id is known only from the reply, so the switch waits for the creation. If that fails,
  // the open canvas stays and the rejection goes to NameDialog.
  const create = async (name: string) => switchCanvas((await desktopApi().createAirCanvas(workspaceId, name)).id);
  return (
    <NameDialog
      isOptional
      title={t('air.canvases.new')}
      placeholder={t('air.canvases.untitled')}
      confirmLabel={t('common.create')}
      onSave={create}
      onClose={onClose}
    />
  );
}

/** Names the open canvas, edits it, and leads to the others. */
export function AirCanvasPill() {
  const { t } = useTranslation();
  const { flush } = useAirActions();
  const { canvases, canvasId, refresh } = useCanvasList();
  // Undefined means that nothing is open. Moving on to a dialog also closes the popover, since its
  // open flag is derived from this value.
  const [shown, show] = useState<'menu' | 'create' | 'delete'>();
  const currentRow = useRef<HTMLButtonElement>(null);
  // Undefined while the list doesn't hold the open canvas. The pill then falls back to the
  // untitled label, and the fields and the delete entry are left out.
  const current = canvases.find(({ id }) => id === canvasId);
  const name = current?.name || t('air.canvases.untitled');
  const close = () => show(undefined);
  // The counts come from the engine, which has to have every edit first. A failed save has said so itself.
  const recount = () => flush().then(refresh, refresh);
  // The menu appears at once with the counts at hand, and the fresh ones follow when the flush and
  // the refresh are done.
  const openMenu = () => {
    show('menu');
    void recount();
  };
  // The way to the delete dialog waits for recount, because the dialog is handed the list's entry,
  // whose block count could otherwise miss the latest edits. Should the refreshed list no longer
  // hold that canvas, no dialog is shown.
  return (
    <>
      <Popover open={shown === 'menu'} onOpenChange={(open) => (open ? openMenu() : close())}>
        <PopoverTrigger>
          <PillButton aria-label={`${t('air.canvases.switch')}: ${name}`} icon={<CanvasIcon icon={current?.icon} />}>
            {name}
          </PillButton>
        </PopoverTrigger>
        <PopoverContent
          aria-label={t('air.canvases.switch')}
          initialFocus={currentRow}
          align="start"
          sideOffset={10}
          collisionPadding={12}
          className="w-80 p-1.5"
        >
          <CanvasRows current={currentRow} onDone={close} />
          <button type="button" className={ROW} onClick={() => show('create')}>
            <Plus className="text-muted" />
            {t('air.canvases.new')}
          </button>
          {current && (
            <>
              <CanvasFields key={current.id} canvas={current} />
              <button
                type="button"
                className={`${ROW} text-destructive-ink`}
                onClick={() => void recount().then(() => show('delete'))}
              >
                <Trash2 />
                {t('air.canvases.delete')}
              </button>
            </>
          )}
        </PopoverContent>
      </Popover>
      {shown === 'create' && <AirCanvasCreateDialog onClose={close} />}
      {shown === 'delete' && current && <DeleteCanvasDialog canvas={current} onClose={close} />}
    </>
  );
}
