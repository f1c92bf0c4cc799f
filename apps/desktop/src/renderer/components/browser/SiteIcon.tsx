/*
 * Draws a spinner while a site loads, then its favicon, or a globe when there is none or it could
 * not be loaded. On a dark theme colour the favicon gets a pale backing.
 */
import type { BrowserInstanceInfo } from '@velto/shared/protocol/host';
import { cn, Spinner } from '@velto/ui';
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { isDarkTheme } from './site-look.ts';

export function SiteIcon({ instance: { isLoading, favicon, themeColor } }: { instance: BrowserInstanceInfo }) {
  // Keeps the address that failed instead of a flag, so a new favicon is tried without any reset.
  const [failed, setFailed] = useState<string | null>(null);
  if (isLoading) return <Spinner className="size-3 shrink-0" />;
  if (!favicon || favicon === failed) return <Globe className="size-3 shrink-0" />;
  return (
    <img
      src={favicon}
      alt=""
      referrerPolicy="no-referrer"
      onError={() => setFailed(favicon)}
      className={cn('shrink-0', isDarkTheme(themeColor) ? 'size-3.5 rounded-[3px] bg-white/90 p-px' : 'size-3')}
    />
  );
}
