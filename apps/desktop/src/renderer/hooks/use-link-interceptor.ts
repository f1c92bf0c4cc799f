import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { classifyFile, getLanguageFromPath, type FilePreviewType } from '@velto/ui';
import { useMemo, useRef, useState } from 'react';
import { useLatest } from '../lib/use-latest.ts';

interface ReadText {
  filePath: string;
  /** Empty when the read failed. */
  content: string;
  error?: string;
}

/** Their viewers read the file themselves. */
const BINARY_TYPES = ['image', 'pdf', 'spreadsheet', 'document'] as const;
type BinaryType = (typeof BINARY_TYPES)[number];
const isBinary = (type: FilePreviewType): type is BinaryType => BINARY_TYPES.includes(type as BinaryType);

export type FilePreviewState =
  | { type: BinaryType; filePath: string }
  | (ReadText & { type: 'code'; language: string })
  | (ReadText & { type: 'markdown' | 'json' | 'text' });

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

/**
 * Where every click on a file or an address ends: a file that the window can show opens in it, all else outside.
 * The operations stay the same for the hook's whole life.
 */
export function useLinkInterceptor(options: LinkInterceptorOptions) {
  const [previewState, setPreviewState] = useState<FilePreviewState | null>(null);
  const latest = useLatest({ ...options, shownPath: previewState?.filePath });
  // The file that was clicked last wins, not the one that was read last.
  const lastWish = useRef(0);
  const operations = useMemo(() => {
    const withShownFile = (act: (path: string) => unknown) => {
      const { shownPath } = latest();
      if (shownPath) act(shownPath);
    };
    return {
      handleOpenFile: async (filePath: string): Promise<void> => {
        const wish = ++lastWish.current;
        const { type } = classifyFile(filePath);
        if (!type) return void latest().openFileExternal(filePath);
        const state = isBinary(type) ? { type, filePath } : await readPreview(type, filePath, latest().readFile);
        if (wish === lastWish.current) setPreviewState(state);
      },
      closePreview: () => {
        lastWish.current++;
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
