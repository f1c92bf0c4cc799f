/*
 * Draws an image through ClickToLoad, so that one from another machine is requested only after a
 * click, and puts words in its place when loading fails.
 */
import { useState, type ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { ClickToLoad } from './ClickToLoad.tsx';

/** An image whose address a model, a tool or a page chose. */
export function ForeignImage({ src, alt = '', title, width, height, className }: ComponentProps<'img'>) {
  const { t } = useTranslation();
  // The address that failed and not a flag, so that another src gets its own try.
  const [failed, setFailed] = useState<string>();
  if (!src || failed === src) {
    return <span className="text-faint">{[t('foreign.imageFailed'), alt].filter(Boolean).join(': ')}</span>;
  }
  return (
    <ClickToLoad address={src} label={alt}>
      <img
        src={src}
        alt={alt}
        title={title}
        width={width}
        height={height}
        className={className}
        referrerPolicy="no-referrer"
        onError={() => setFailed(src)}
      />
    </ClickToLoad>
  );
}
