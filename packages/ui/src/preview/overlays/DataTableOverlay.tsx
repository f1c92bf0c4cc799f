/*
 * Puts its children into the preview overlay under a title with a fainter subtitle beside it, at
 * full height and up to 1200 pixels wide.
 */
import type { ReactNode } from 'react';
import { PreviewOverlay, type PreviewOverlayProps } from '../PreviewOverlay.tsx';

interface DataTableOverlayProps extends Pick<PreviewOverlayProps, 'isOpen' | 'onClose' | 'embedded'> {
  title?: string;
  subtitle?: string;
  children: ReactNode;
}

export function DataTableOverlay({ title, subtitle, ...overlay }: DataTableOverlayProps) {
  const heading = (
    <>
      {title} <span className="text-faint ml-1 text-base font-normal">{subtitle}</span>
    </>
  );
  return <PreviewOverlay {...overlay} title={heading} className="h-full max-w-[1200px]" />;
}
