import { attempt } from '@velto/core/attempt';
import type { AirBlock } from '@velto/shared/air/spec';
import { fileNameOf } from '@velto/ui';
import type { AirOutputs } from '../../use-air-canvas.ts';

const IMAGE_EXT = /\.(?:png|jpe?g|gif|webp|bmp|tiff?|ico|avif|hei[cf])$/i;
const FILE_EXT =
  /\.(?:xlsx?|csv|tsv|pdf|docx?|pptx?|rtf|txt|md|json|ya?ml|toml|zip|tar|gz|tgz|7z|py|[mc]?js|tsx?|jsx|html?|xml|sql|mp4|mov|webm|mp3|wav|numbers|pages|key)$/i;
/** A model names these while it looks around. */
const INTERNAL_BASENAMES =
  /^(?:config\.jsonc|(?:config|canvas|drafts|assistant|index|package|tsconfig|manifest)\.json)$/i;

// The lengths are bounded, or a long answer without spaces would be searched from each of its characters to its end.
const MARKDOWN_IMAGE = /!\[[^\]]{0,1000}\]\(([^)\s]{1,4000})(?:\s+"[^"]*")?\)/g;
const IMAGE_TAG = /<img\b[^>]{0,1000}?\bsrc\s*=\s*["']([^"']+)["']/gi;
/** Not the tail of an address or of a relative path, and no network share. */
const ABSOLUTE_PATH = /(?<![\w/\\.~])(?:\/(?![/\\])|[A-Za-z]:[/\\](?!\/))[^\s`'"()[\]]{1,1000}\.[A-Za-z0-9]{1,7}/g;
/** Only what surrounds a path with blanks in it tells where it ends: a code span, or the brackets of a link. */
const ENCLOSED = /`([^`\n]+)`|<([^<>\n]+)>|\]\(([^()<"\n]+)\)/g;

/** Absolute, and on no network share: merely looking for a file there sends the user's login to that machine. */
export const isLocalPath = (source: string): boolean => /^(?:\/(?![/\\])|[A-Za-z]:[/\\])/.test(source);

/** Markdown writes what a link or a picture leads to as an address, with "%20" for a blank. */
export function decodePath(source: string): string {
  return attempt(() => decodeURI(source), source);
}

export const isImagePath = (path: string): boolean => IMAGE_EXT.test(path.split('?')[0]!);
export const isInternalPath = (path: string): boolean =>
  INTERNAL_BASENAMES.test(fileNameOf(path)) || /[/\\]canvases[/\\]/.test(path);

export const imagesInMarkdown = (markdown: string): string[] =>
  [...markdown.matchAll(MARKDOWN_IMAGE)].map(([, source]) => source!);

export const producedPaths = (markdown: string): string[] => [
  ...[...markdown.matchAll(IMAGE_TAG)].map(([, source]) => source!),
  ...(markdown.match(ABSOLUTE_PATH) ?? []).map(decodePath),
  ...[...markdown.matchAll(ENCLOSED)].map(([, code, bracketed, target]) => decodePath(code ?? bracketed ?? target!)),
];

const ownPaths = (markdown: string) =>
  producedPaths(markdown).filter((path) => isLocalPath(path) && !isInternalPath(path));

/** The paths of what an answer made, pictures aside. */
export const producedFiles = (markdown: string): string[] => [
  ...new Set(ownPaths(markdown).filter((path) => FILE_EXT.test(path))),
];

interface NodeMedia {
  /** Paths and addresses. */
  images: string[];
  files: string[];
}

/** All that a chat's answers name and its messages carry, each once. */
export function gatherMedia(blocks: readonly Pick<AirBlock, 'id' | 'files'>[], outputs: AirOutputs): NodeMedia {
  const images: string[] = [];
  const files: string[] = [];
  for (const { id, files: attached = [] } of blocks) {
    const answer = outputs[id] ?? '';
    const shown = imagesInMarkdown(answer)
      .map((source) => (isLocalPath(source) ? decodePath(source) : source))
      .filter((source) => isLocalPath(source) || /^(?:https?|data):/.test(source));
    images.push(...shown, ...ownPaths(answer).filter(isImagePath), ...attached.filter(isImagePath));
    files.push(...producedFiles(answer), ...attached.filter((path) => !isImagePath(path)));
  }
  return { images: [...new Set(images)], files: [...new Set(files)] };
}
