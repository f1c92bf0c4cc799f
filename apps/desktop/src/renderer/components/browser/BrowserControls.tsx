/*
 * Draws the navigation row of a browser window: back, forward, one button that is either stop or
 * reload, and an address field. It holds no browsing state; the flags and the URL come in as props
 * and each action goes out through a callback. The typed address lives in the uncontrolled input
 * until the form is submitted.
 */
import { cn, IconButton } from '@velto/ui';
import { ArrowLeft, ArrowRight, RotateCw, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { Input } from '../ui/input.tsx';
import { themeStyle } from './site-look.ts';

export interface BrowserControlsProps {
  url: string;
  loading?: boolean;
  /**
   * Left out, this counts as false and the back button is disabled; canGoForward works the same
   * way.
   */
  canGoBack?: boolean;
  canGoForward?: boolean;
  /**
   * When set, it colours the bar through themeStyle, and the buttons inherit the text colour
   * chosen there.
   */
  themeColor?: string;
  className?: string;
  trailingContent?: ReactNode;
  /**
   * Gets the trimmed text as typed. It is not checked to be a URL here, so the receiver must cope
   * with any words.
   */
  onNavigate(url: string): void;
  onGoBack?(): void;
  onGoForward?(): void;
  onReload?(): void;
  onStop?(): void;
}

export function BrowserControls({ url, loading, canGoBack, canGoForward, themeColor, ...props }: BrowserControlsProps) {
  const { t } = useTranslation();
  const submit = (form: FormData) => {
    // The field is always part of this form, so the value is a string. Blank input trims to
    // nothing and does not navigate.
    const address = (form.get('address') as string).trim();
    if (address) props.onNavigate(address);
  };
  // The input is keyed by url because a default value is read at mount alone: after a navigation
  // the new key mounts a fresh field with the new address and drops a half-typed one.
  return (
    <div
      style={themeStyle(themeColor)}
      className={cn(
        'flex h-12 shrink-0 items-center gap-1 border-b px-2',
        loading ? 'border-accent' : 'border-line',
        themeColor && '[&>button]:text-inherit',
        props.className,
      )}
    >
      <IconButton
        icon={<ArrowLeft />}
        label={t('menu.goBack')}
        side="bottom"
        disabled={!canGoBack}
        onClick={props.onGoBack}
      />
      <IconButton
        icon={<ArrowRight />}
        label={t('menu.goForward')}
        side="bottom"
        disabled={!canGoForward}
        onClick={props.onGoForward}
      />
      <IconButton
        icon={loading ? <X /> : <RotateCw />}
        label={loading ? t('browser.stopLoading') : t('common.reload')}
        side="bottom"
        onClick={loading ? props.onStop : props.onReload}
      />
      <form action={submit} className="text-foreground mx-auto max-w-150 flex-1">
        <Input
          key={url}
          name="address"
          defaultValue={url}
          autoComplete="off"
          aria-label={t('browser.address')}
          placeholder={t('browser.address')}
        />
      </form>
      {props.trailingContent}
    </div>
  );
}
