/*
 * Lays the hint about interrupting with Escape over the toolbar while `showEscapeOverlay` is set,
 * and mounts the browser's status bar if there is a session. The bar stays mounted under the hint
 * and is told through `isCovered` that it is hidden.
 */
import { Trans } from 'react-i18next';
import { useLeavingOne } from '../../../lib/use-leaving.ts';
import { BrowserStatusBar } from '../../browser/BrowserStatusBar.tsx';
import { Kbd } from '../../ui/display/kbd.tsx';

const FADE_MS = 150;
const KEY_CHIP = { kbd: <Kbd className="mx-0.5 bg-current/10 text-current ring-0" /> };

interface ToolbarStatusSlotProps {
  showEscapeOverlay: boolean;
  sessionId?: string;
}

/** Covers the toolbar with what matters more at the moment. */
export function ToolbarStatusSlot({ showEscapeOverlay, sessionId }: ToolbarStatusSlotProps) {
  // A hint on its way out is still rendered with `isLeaving` set; `inert` then starts its fade to
  // zero opacity and keeps it from taking focus.
  const hint = useLeavingOne(showEscapeOverlay, FADE_MS);
  return (
    <>
      {sessionId && <BrowserStatusBar sessionId={sessionId} isCovered={showEscapeOverlay} />}
      {hint && (
        <div
          role="status"
          inert={hint.isLeaving}
          className="bg-input absolute inset-0 overflow-hidden rounded-b-xl transition-opacity inert:opacity-0 starting:opacity-0"
        >
          <p className="bg-info/10 text-info-ink grid h-full place-items-center font-medium">
            <span>
              <Trans i18nKey="toolbar.escapeToInterrupt" components={KEY_CHIP} />
            </span>
          </p>
        </div>
      )}
    </>
  );
}
