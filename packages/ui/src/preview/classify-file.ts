import { LANGUAGE_MAP } from '../language.ts';

export type FilePreviewType = 'image' | 'pdf' | 'spreadsheet' | 'document' | 'code' | 'markdown' | 'json' | 'text';

type FileClassification = { canPreview: true; type: FilePreviewType } | { canPreview: false; type: null };

/** A remote workspace has no other program that could open them. */
const OTHER_SOURCES =
  'mjs cjs mts cts vue svelte astro php cs fs vb dart lua r jl pl pm ex exs erl hs clj scala groovy gradle tf proto ' +
  'zig nix sol m mm cc cxx hh zsh fish ps1 bat cmd sass styl jsonc json5 diff patch tex';

const EXTENSIONS: ReadonlyArray<[FilePreviewType, string[]]> = [
  ['image', ['png', 'jpg', 'jpeg', 'gif', 'webp', 'svg', 'bmp', 'ico', 'avif', 'tif', 'tiff', 'heic', 'heif']],
  ['pdf', ['pdf']],
  ['spreadsheet', ['xlsx', 'xls', 'ods', 'csv', 'tsv']],
  ['document', ['docx']],
  ['markdown', ['md', 'mdx', 'markdown']],
  ['json', ['json']],
  ['text', ['txt', 'log', 'ini', 'cfg', 'conf', 'jsonl', 'gitignore', 'makefile', 'properties', 'lock', 'rst']],
  ['code', [...LANGUAGE_MAP.keys(), ...OTHER_SOURCES.split(' ')]],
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
