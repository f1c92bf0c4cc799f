import { LANGUAGE_MAP } from '../language.ts';

export type FilePreviewType = 'image' | 'pdf' | 'spreadsheet' | 'document' | 'code' | 'markdown' | 'json' | 'text';

export type FileClassification = { canPreview: true; type: FilePreviewType } | { canPreview: false; type: null };

const EXTENSIONS: ReadonlyArray<[FilePreviewType, string[]]> = [
  ['image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp', 'ico', 'avif']],
  ['pdf', ['pdf']],
  ['spreadsheet', ['xlsx', 'xls', 'ods', 'csv', 'tsv']],
  ['document', ['docx']],
  ['markdown', ['md', 'mdx', 'markdown']],
  ['json', ['json']],
  ['text', ['txt', 'log', 'ini', 'cfg', 'conf', 'jsonl', 'gitignore', 'makefile']],
  ['code', [...LANGUAGE_MAP.keys()]],
];

export const fileNameOf = (path: string): string => path.split(/[/\\]/).at(-1) ?? '';

/** In lower case; a name without a dot is taken whole. */
export const extensionOf = (path: string): string => fileNameOf(path).split('.').at(-1)!.toLowerCase();

/** Any other name without a dot is a folder's more often than not, such as "css" or "java". */
const FILES_WITHOUT_EXTENSION = ['makefile', 'dockerfile'];

/** Whether the window can show a file itself, judged by its name. */
export function classifyFile(path: string): FileClassification {
  const extension = extensionOf(path);
  const isFile = fileNameOf(path).includes('.') || FILES_WITHOUT_EXTENSION.includes(extension);
  const type = isFile && EXTENSIONS.find(([, extensions]) => extensions.includes(extension))?.[0];
  return type ? { canPreview: true, type } : { canPreview: false, type: null };
}
