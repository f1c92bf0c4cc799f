import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { classifyFile, getLanguageFromPath, type FilePreviewType } from '@velto/ui';
import { useMemo, useRef, useState } from 'react';
import { toast } from '../components/ui/toaster.tsx';
import { getPathBasename } from '../lib/platform.ts';
import { useLatest } from '../lib/use-latest.ts';

const PATIENCE_MS = 500;

interface ReadText {
  filePath: string;
  /** Empty when the read failed. */
  content: string;
  error?: string;
}

/** The viewers of these types read the file themselves. */
const BINARY_TYPES = ['image', 'pdf', 'spreadsheet', 'document'] as const;
type BinaryType = (typeof BINARY_TYPES)[number];
const isBinary = (type: FilePreviewType): type is BinaryType => BINARY_TYPES.includes(type as BinaryType);

export type FilePreviewState =
  | { type: BinaryType; filePath: string }
  | (ReadText & { type: 'code'; language: string; line?: number })
  | (ReadText & { type: 'markdown' | 'json' | 'text'; line?: number });

/** The first three tell the user of their failures themselves. */
export interface LinkInterceptorOptions {
  openFileExternal: (path: string) => unknown;
  openUrl: (url: string) => unknown;
  showInFolder: (path: string) => unknown;
  readFile: (path: string) => Promise<string>;
  readFileDataUrl: (path: string) => Promise<string>;
  readFileBinary: (path: string) => Promise<Uint8Array>;
}

async function readPreview(
  type: Exclude<FilePreviewType, BinaryType>,
  filePath: string,
  readFile: LinkInterceptorOptions['readFile'],
): Promise<FilePreviewState> {
  const text = await readFile(filePath).then(
    (content): ReadText => ({ filePath, content }),
    (failure): ReadText => ({ filePath, content: '', error: describeFailure(failure) ?? i18n.t('errors.readFile') }),
  );
  return type === 'code' ? { ...text, type, language: getLanguageFromPath(filePath) } : { ...text, type };
}

/** A large file, or one on a distant server, takes its time. The user sees that, and may call it off. */
function showSlowRead(filePath: string, wish: AbortController): void {
  const timer = setTimeout(() => {
    const name = { description: getPathBasename(filePath), onDismiss: () => wish.abort() };
    const id = toast.loading(i18n.t('common.loading'), name);
    wish.signal.addEventListener('abort', () => toast.dismiss(id));
  }, PATIENCE_MS);
  wish.signal.addEventListener('abort', () => clearTimeout(timer));
}

/**
 * Where every click on a file or an address ends: a file that the window can show opens in it, all else outside.
 * The operations stay the same for the hook's whole life.
 */
export function useLinkInterceptor(options: LinkInterceptorOptions) {
  const [previewState, setPreviewState] = useState<FilePreviewState | null>(null);
  const latest = useLatest({ ...options, shownPath: previewState?.filePath });
  // The file that was clicked last wins, not the one that was read last.
  const lastWish = useRef<AbortController>(undefined);
  const operations = useMemo(() => {
    const withShownFile = (act: (path: string) => unknown) => {
      const { shownPath } = latest();
      if (shownPath) act(shownPath);
    };
    return {
      handleOpenFile: async (filePath: string, line?: number): Promise<void> => {
        lastWish.current?.abort();
        const wish = new AbortController();
        lastWish.current = wish;
        const { type } = classifyFile(filePath);
        if (!type) return void latest().openFileExternal(filePath);
        if (isBinary(type)) return setPreviewState({ type, filePath });
        showSlowRead(filePath, wish);
        const state = await readPreview(type, filePath, latest().readFile);
        if (!wish.signal.aborted) setPreviewState({ ...state, ...(line && { line }) });
        wish.abort();
      },
      closePreview: () => {
        lastWish.current?.abort();
        setPreviewState(null);
      },
      handleOpenUrl: (url: string) => void latest().openUrl(url),
      openFileExternal: (path: string) => void latest().openFileExternal(path),
      openCurrentExternal: () => withShownFile(latest().openFileExternal),
      revealCurrentInFinder: () => withShownFile(latest().showInFolder),
      readFileDataUrl: (path: string) => latest().readFileDataUrl(path),
      readFileBinary: (path: string) => latest().readFileBinary(path),
    };
  }, [latest]);
  return { ...operations, previewState };
}
