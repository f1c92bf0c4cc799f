import { useTranslation } from 'react-i18next';
import { OverlayFrame } from '../../preview/overlays/OverlayFrame.tsx';
import { ZoomPane } from '../../preview/viewers/ImageViewer.tsx';

/** `svg` is what the diagram in the answer shows, and has passed its checks. */
export default function DiagramOverlay({ svg, onClose }: { svg: string; onClose: () => void }) {
  const { t } = useTranslation();
  return (
    <OverlayFrame isOpen onClose={onClose} title={t('preview.diagram')}>
      <ZoomPane>
        <div
          className="size-full contain-paint [&>svg]:size-full [&>svg]:max-w-none!"
          dangerouslySetInnerHTML={{ __html: svg }}
        />
      </ZoomPane>
    </OverlayFrame>
  );
}
