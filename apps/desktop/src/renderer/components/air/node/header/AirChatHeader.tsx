/*
 * Draws a chat node's head in one of two layouts: a plain row without a cover, or the same title,
 * tools and trailing children laid over a CoverStrip. Edits leave through onChange as partial
 * patches, so what is shown changes only when new props come back. The only state kept here is
 * whether the cover is being repositioned.
 */
import type { AirGroup } from '@velto/shared/air/spec';
import { cn, IconButton } from '@velto/ui';
import { Eraser, MoveVertical } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { shrinkPicture } from '../../../../lib/shrink-picture.ts';
import { PictureButton } from '../../../ui/picture-button.tsx';
import type { GroupHeaderPatch } from '../../use-air-canvas.ts';
import { CONTROL_MARKS } from '../control-marks.ts';
import { CoverStrip } from './CoverStrip.tsx';
import { NodeTitle } from './NodeTitle.tsx';

const COVER_MAX_PX = 1400;
/** A cover is stored inside the canvas. */
const readCover = (file: File): Promise<string> => shrinkPicture(file, COVER_MAX_PX);

/**
 * Erasing takes the name away together with the picture, while the colour stays as it is.
 */
const NO_HEADER = { cover: null, icon: null, name: null, coverY: null };
/**
 * Focus reveals the tools as hovering does, so they can be reached by keyboard.
 */
const ON_HOVER = 'flex shrink-0 opacity-0 transition-opacity group-hover/header:opacity-100 focus-within:opacity-100';
const TAG = 'bg-paper/90 flex items-center rounded-lg p-0.5 shadow-xs';

type OnChange = (patch: GroupHeaderPatch) => void;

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
  // While this is true, CoverStrip leaves out its children, so the title and the tools are gone
  // until onDone sets it back.
  const [isRepositioning, setRepositioning] = useState(false);
  // Without onChange no rename handler is passed on, which makes NodeTitle plain text.
  const heading = (
    <h2 className={cn('flex min-w-0', cover && TAG)} style={{ color }}>
      <NodeTitle title={title} onRename={onChange && ((name) => onChange({ name }))} />
    </h2>
  );
  // Picking a picture also clears coverY, since an offset chosen for the old picture would
  // misplace the new one.
  const tools = onChange && (
    <div {...CONTROL_MARKS} data-touch-reveal className={cn(ON_HOVER, cover && [TAG, 'absolute top-2 right-2'])}>
      {cover && (
        <IconButton icon={<MoveVertical />} label={t('air.header.reposition')} onClick={() => setRepositioning(true)} />
      )}
      <PictureButton
        label={t(cover ? 'air.header.changeCover' : 'air.cover.add')}
        read={readCover}
        onChange={(next) => onChange({ cover: next, coverY: null })}
      />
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
