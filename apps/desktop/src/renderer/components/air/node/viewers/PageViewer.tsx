/*
 * Reads the file at a path through the platform and shows its HTML in a frame under the file's
 * name. It is the default export because NodeViewers loads it with lazy, which expects one.
 */
import { escapeToLine, fileNameOf, IconButton, PreviewOverlay, usePlatform } from '@velto/ui';
import { Loaded } from '@velto/ui/previews';
import { ExternalLink } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { FileFrame } from '../artefact/ArtefactFrame.tsx';

export default function PageViewer({ path, onClose }: { path: string; onClose: () => void }) {
  const { t } = useTranslation();
  const { onReadFile, onOpenFileExternal } = usePlatform();
  const name = escapeToLine(fileNameOf(path));
  // Not every platform can open files elsewhere; without the handler the header has no button.
  const open = onOpenFileExternal && (
    <IconButton
      icon={<ExternalLink />}
      label={t('preview.openExternally')}
      tooltip={false}
      onClick={() => onOpenFileExternal(path)}
    />
  );
  return (
    <PreviewOverlay isOpen onClose={onClose} title={name} actions={open} className="h-full max-w-none">
      <Loaded from={path} load={onReadFile}>
        {(html) => <FileFrame html={html} title={name} />}
      </Loaded>
    </PreviewOverlay>
  );
}
