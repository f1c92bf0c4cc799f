/*
 * Shows one picture of a list and steps through the others by buttons or arrow keys. The index is
 * not kept here: onStep reports the wanted one, and the caller passes it back as a prop. Local
 * files go through readPicture, while other sources are used as they are.
 */
import { i18n } from '@velto/shared/i18n/instance';
import { ClickToLoad, escapeToLine, fileNameOf, IconButton, PreviewOverlay } from '@velto/ui';
import { ImageViewer, Loaded } from '@velto/ui/previews';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { readPicture } from '../../../files/read-picture.ts';
import { isLocalPath } from '../files/air-artefacts.ts';
import type { ViewedPicture } from './node-viewer.ts';

const MAX_EDGE = 2048;
const KEY_STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1 };

const read = async (source: string) => (isLocalPath(source) ? readPicture(source, MAX_EDGE) : source);

interface PictureViewerProps {
  pictures: readonly ViewedPicture[];
  index: number;
  onStep: (index: number) => void;
  onClose: () => void;
}

/**
 * The index must lie within the list, so an empty list cannot be shown.
 */
export default function PictureViewer({ pictures, index, onStep, onClose }: PictureViewerProps) {
  const { t } = useTranslation();
  // Listens in the capture phase, so the arrows are taken before handlers further down the tree
  // see them. They are swallowed at either end as well, where no step follows. The effect runs
  // again with each new index, or a second press would step from the old one.
  useEffect(() => {
    const stepByKey = (event: KeyboardEvent) => {
      const step = KEY_STEPS[event.key];
      if (!step) return;
      event.preventDefault();
      event.stopPropagation();
      // Before the first and after the last picture the lookup gives undefined, so there is no
      // wrapping round.
      if (pictures[index + step]) onStep(index + step);
    };
    window.addEventListener('keydown', stepByKey, true);
    return () => window.removeEventListener('keydown', stepByKey, true);
  }, [pictures, index, onStep]);
  const { source, takenAt } = pictures[index]!;
  // With a time, the picture is named by it in the app's language; without one, by its file.
  const name = takenAt ? new Date(takenAt).toLocaleTimeString(i18n.language) : escapeToLine(fileNameOf(source));
  const steps = pictures.length > 1 && (
    <>
      <IconButton
        icon={<ChevronLeft />}
        label={t('air.screenshots.previous')}
        tooltip={false}
        disabled={index === 0}
        onClick={() => onStep(index - 1)}
      />
      <span className="text-muted tabular text-sm">{`${index + 1} / ${pictures.length}`}</span>
      <IconButton
        icon={<ChevronRight />}
        label={t('air.screenshots.next')}
        tooltip={false}
        disabled={index === pictures.length - 1}
        onClick={() => onStep(index + 1)}
      />
    </>
  );
  // The key gives each source a fresh ClickToLoad, so consent given for one picture does not carry
  // over to the next.
  return (
    <PreviewOverlay isOpen onClose={onClose} title={name} actions={steps} className="h-full max-w-none">
      <Loaded from={source} load={read}>
        {(src) => (
          <ClickToLoad key={source} address={src} label={name}>
            <ImageViewer src={src} alt={name} />
          </ClickToLoad>
        )}
      </Loaded>
    </PreviewOverlay>
  );
}
