import type { AirGroup } from '@velto/shared/air/spec';
import { cn, IconButton } from '@velto/ui';
import { Eraser, ImagePlus, MoveVertical } from 'lucide-react';
import { useRef, useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../ui/toaster.tsx';
import type { GroupHeaderPatch } from '../../use-air-canvas.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { CoverStrip } from './CoverStrip.tsx';
import { NodeTitle } from './NodeTitle.tsx';

const COVER_MAX_PX = 1400;
const QUALITY = 0.8;

/** A cover is stored inside the canvas and written with every save, so it has to be small. */
async function readCover(file: File): Promise<string> {
  const picture = await createImageBitmap(file);
  const scale = Math.min(1, COVER_MAX_PX / Math.max(picture.width, picture.height));
  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(picture.width * scale);
  canvas.height = Math.ceil(picture.height * scale);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  picture.close();
  return canvas.toDataURL('image/webp', QUALITY);
}

const NO_HEADER = { cover: null, icon: null, name: null, coverY: null };
const ON_HOVER = 'flex shrink-0 opacity-0 transition-opacity group-hover/header:opacity-100 focus-within:opacity-100';
const TAG = 'bg-paper/90 flex items-center rounded-lg p-0.5 shadow-xs';

type OnChange = (patch: GroupHeaderPatch) => void;

/** The page's own file field: the picture is on this machine, wherever the workspace is. */
function CoverButton({ label, onChange }: { label: string; onChange: OnChange }) {
  const { t } = useTranslation();
  const field = useRef<HTMLInputElement>(null);
  const [isBusy, setBusy] = useState(false);
  const take = async (file: File) => {
    setBusy(true);
    const cover = await readCover(file).catch(() => void toast.error(t('air.cover.unreadable')));
    setBusy(false);
    if (cover) onChange({ cover, coverY: null });
  };
  return (
    <>
      <IconButton icon={<ImagePlus />} label={label} disabled={isBusy} onClick={() => field.current?.click()} />
      <input
        ref={field}
        hidden
        type="file"
        accept="image/*"
        onChange={({ target }) => {
          if (target.files?.[0]) void take(target.files[0]);
          target.value = '';
        }}
      />
    </>
  );
}

interface AirChatHeaderProps extends Pick<AirGroup, 'cover' | 'coverY' | 'color'> {
  title: string;
  /** Absent on a view that is only read. */
  onChange?: OnChange;
  /** For the end of the title's row. */
  children?: ReactNode;
}

/** The head of a chat node. The node is dragged by whatever in it is no control. */
export function AirChatHeader({ cover, coverY, color, title, onChange, children }: AirChatHeaderProps) {
  const { t } = useTranslation();
  const [isRepositioning, setRepositioning] = useState(false);
  const heading = (
    <h2 className={cn('flex min-w-0', cover && TAG)} style={{ color }}>
      <NodeTitle title={title} onRename={onChange && ((name) => onChange({ name }))} />
    </h2>
  );
  const tools = onChange && (
    <div {...CONTROL_MARKS} data-touch-reveal className={cn(ON_HOVER, cover && [TAG, 'absolute top-2 right-2'])}>
      {cover && (
        <IconButton icon={<MoveVertical />} label={t('air.header.reposition')} onClick={() => setRepositioning(true)} />
      )}
      <CoverButton label={t(cover ? 'air.header.changeCover' : 'air.cover.add')} onChange={onChange} />
      {cover && <IconButton icon={<Eraser />} label={t('air.header.remove')} onClick={() => onChange(NO_HEADER)} />}
    </div>
  );
  if (!cover) {
    return (
      <header className="group/header flex h-11 shrink-0 items-center gap-1 px-2">
        {heading}
        {tools}
        <div className="ml-auto flex shrink-0 items-center gap-2">{children}</div>
      </header>
    );
  }
  return (
    <header className="group/header shrink-0 rounded-t-[inherit]">
      <CoverStrip
        {...{ cover, coverY, isRepositioning }}
        onMove={(next) => onChange?.({ coverY: next })}
        onDone={() => setRepositioning(false)}
      >
        {tools}
        <div className="absolute inset-x-2 bottom-2 flex items-center justify-between gap-2">
          {heading}
          <div className={cn(TAG, 'shrink-0 gap-2 empty:hidden')}>{children}</div>
        </div>
      </CoverStrip>
    </header>
  );
}
