/*
 * Gathers what a window does with files and addresses: opening, revealing and reading. One table
 * serves the link interceptor, and the other offers the same functions to the UI package under its
 * names, so a change in the first reaches both. Opening and revealing return nothing to wait for;
 * their failures are logged and shown as toasts.
 */
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import type { PlatformActions } from '@velto/ui';
import type { LinkInterceptorOptions } from '../../hooks/use-link-interceptor.ts';
import { desktopApi } from '../../lib/desktop-api.ts';
import { readDataUrl } from '../../lib/read-data-url.ts';
import { readBytes, readText } from '../../lib/read-file.ts';
import { toast } from '../ui/toaster.tsx';

/**
 * The default description is worked out only when none is passed.
 */
function tellFailure(title: string, failure: unknown, description = describeFailure(failure)): void {
  console.error(title, failure);
  toast.error(title, { description });
}

function tellLinkFailure(failure: unknown): void {
  const reason = describeFailure(failure);
  // A refusal says by itself why the link was not opened.
  const isRefusal = (failure as { code?: unknown }).code === 'URL_BLOCKED';
  // A failure with the code `URL_BLOCKED` shows its reason alone; another one has its reason set
  // into the hint about local paths.
  tellFailure(
    i18n.t('toast.failedToOpenLink'),
    failure,
    isRefusal ? reason : i18n.t('toast.localPathHint', { reason }),
  );
}

/** What a click on a file or an address can lead to outside the window. */
export const LINK_OPERATIONS = {
  // Returns at once, so the `catch` here is the only place where a failure can surface.
  openFileExternal(path: string): void {
    const opening = desktopApi().openFile(path);
    opening.catch((failure: unknown) => tellFailure(i18n.t('toast.failedToOpenFile'), failure));
  },
  showInFolder(path: string): void {
    const showing = desktopApi().showInFolder(path);
    showing.catch((failure: unknown) => tellFailure(i18n.t('toast.failedToReveal'), failure));
  },
  openUrl: (url: string) => void desktopApi().openUrl(url).catch(tellLinkFailure),
  readFile: readText,
  readFileDataUrl: readDataUrl,
  readFileBinary: readBytes,
} satisfies LinkInterceptorOptions;

/** Without `onOpenFile`, which belongs to the window's link interceptor, and what follows the language. */
export const PLATFORM_ACTIONS = {
  onOpenUrl: LINK_OPERATIONS.openUrl,
  onOpenFileExternal: LINK_OPERATIONS.openFileExternal,
  onReadFile: LINK_OPERATIONS.readFile,
  onReadFileDataUrl: LINK_OPERATIONS.readFileDataUrl,
  onReadFileBinary: LINK_OPERATIONS.readFileBinary,
  onRevealInFinder: LINK_OPERATIONS.showInFolder,
  drawing: { isBusy: () => desktopApi().isDrawing(), beginAnew: () => desktopApi().drawAnew() },
} satisfies PlatformActions;
