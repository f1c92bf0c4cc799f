import { LANGUAGE_MAP } from '../language.ts';

export type FilePreviewType = 'image' | 'pdf' | 'code' | 'markdown' | 'json' | 'text';

export type FileClassification = { canPreview: true; type: FilePreviewType } | { canPreview: false; type: null };

const EXTENSIONS: ReadonlyArray<[FilePreviewType, string[]]> = [
  ['image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp', 'ico', 'avif']],
  ['pdf', ['pdf']],
  ['markdown', ['md', 'mdx', 'markdown']],
  ['json', ['json']],
  ['text', ['txt', 'log', 'csv', 'tsv', 'ini', 'cfg', 'conf', 'jsonl', 'gitignore', 'makefile']],
  ['code', [...LANGUAGE_MAP.keys()]],
];

/** Whether the window can show a file itself, judged by its name. */
export function classifyFile(path: string): FileClassification {
  const extension = path
    .split(/[./\\]/)
    .at(-1)!
    .toLowerCase();
  const type = EXTENSIONS.find(([, extensions]) => extensions.includes(extension))?.[0];
  return type ? { canPreview: true, type } : { canPreview: false, type: null };
}
