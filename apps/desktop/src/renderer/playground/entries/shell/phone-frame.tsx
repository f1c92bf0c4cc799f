/*
 * Frames a screen at the size of a phone, with the size written below. The device prop picks a
 * preset or the custom size, and the children fill what the optional status bar leaves. The inner
 * box is a named size container, so container queries inside answer to the phone's width.
 */
import { cn } from '@velto/ui';
import type { ReactNode } from 'react';

const DEVICE_SIZES = {
  'iphone-15': { width: 390, height: 844, label: 'iPhone 15' },
  'iphone-se': { width: 375, height: 667, label: 'iPhone SE' },
  'pixel-8': { width: 412, height: 915, label: 'Pixel 8' },
};

/**
 * Extended by the props of the mobile previews, which pass these fields through to the frame.
 */
export interface PhoneProps {
  device: keyof typeof DEVICE_SIZES | 'custom';
  /** Of a custom device. */
  width?: number;
  height?: number;
  showBezel: boolean;
}

/** For a stage that is narrow itself, since the screens ask their window whether it is. */
export function MobileWebUIFrame(props: PhoneProps & { children: ReactNode }) {
  const { device, showBezel, children } = props;
  // A missing side falls back on its own: a width of 320 without a height gives 320×844.
  const custom = { width: props.width ?? 390, height: props.height ?? 844, label: 'Custom' };
  // For a preset, any width and height in the props are ignored.
  const { width, height, label } = device === 'custom' ? custom : DEVICE_SIZES[device];
  return (
    <figure className="mx-auto w-fit">
      <div
        className={cn(
          'bg-paper flex flex-col overflow-hidden',
          showBezel ? 'border-foreground rounded-[40px] border-10' : 'border-line-strong border',
        )}
        style={{ width, height }}
      >
        {showBezel && <div className="flex h-7 shrink-0 items-center px-7 font-semibold">9:41</div>}
        <div
          data-mobile-menu-root="true"
          className="relative flex min-h-0 flex-1 flex-col [container:shell_panel/inline-size]"
        >
          {children}
        </div>
      </div>
      <figcaption className="text-faint mt-2 text-center text-sm">{`${label} — ${width}×${height}`}</figcaption>
    </figure>
  );
}
