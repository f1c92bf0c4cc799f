/*
 * Turns an attachment entry, a path with an optional line range, into text or a base64 image for a
 * model call. Each entry is resolved, checked with `stat` and then sent by its extension to the
 * image or the text loader. Steps that cannot go on throw through `refuse`, and the outermost
 * function turns the throw into an error result that gives the attachment's position counted from
 * 1. The messages are written to be acted on: they name the limit and often the next thing to try.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, extname, resolve } from 'node:path';
import { fileForModel } from '@velto/session-tools-core/runtime/guarded-files';
import { errorText } from '@velto/session-tools-core/response';
import { expandHome } from '../../../permissions/gate/mode-paths.ts';
import { outlineFile } from './file-outline.ts';

const MAX_FILE_LINES = 2000;
/**
 * Applies only when no line range is given.
 */
const MAX_FILE_BYTES = 500_000;
const MAX_IMAGE_BYTES = 5_000_000;
const BINARY_PROBE_CHARS = 8192;
const IMAGE_EXTENSIONS: readonly string[] = ['png', 'jpg', 'jpeg', 'gif', 'webp'];

/** Counted from 1, both included. */
interface LineRange {
  startLine?: number;
  endLine?: number;
}

type AttachmentEntry = string | (LineRange & { path: string });

export type AttachmentResult =
  | { type: 'error'; message: string }
  | { type: 'image'; base64: string; mediaType: string }
  | { type: 'text'; content: string; filename: string; bytes: number };

interface AttachedFile extends LineRange {
  path: string;
  /** Escaped for XML. */
  name: string;
  size: number;
}

const ENTITIES: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&apos;' };
/**
 * A single pass, so the ampersands of inserted entities are not escaped again: `a&b<c` becomes
 * `a&amp;b&lt;c`.
 */
const escapeXml = (text: string) => text.replace(/[&<>"']/g, (sign) => ENTITIES[sign]!);
const hasBounds = ({ startLine, endLine }: LineRange) => startLine !== undefined || endLine !== undefined;
const kilobytes = (size: number) => Math.round(size / 1024);
const rangeAdvice = (path: string) =>
  `Use a line range to select a portion:\n  { path: "${path}", startLine: 1, endLine: 500 }`;

/**
 * The `never` return type lets TypeScript treat the code after a call as unreachable, which the
 * narrowing in the callers relies on.
 */
function refuse(message: string): never {
  throw new Error(message);
}

function refuseAccess(error: NodeJS.ErrnoException, name: string, failure: string): never {
  if (error.code === 'EACCES') refuse(`Permission denied reading "${name}". Check file permissions.`);
  refuse(`${failure} "${name}": ${error.message}`);
}

async function sizeOfFile(path: string, name: string): Promise<number> {
  // `stat` follows symbolic links, so kind and size are those of the target.
  const status = await stat(path).catch((error: NodeJS.ErrnoException) => {
    if (error.code === 'ENOENT' || error.code === 'ENOTDIR') refuse(`File not found: ${path}`);
    if (error.code === 'ELOOP') refuse(`Broken symlink or file moved: ${path}`);
    refuseAccess(error, name, 'Cannot access');
  });
  if (status.isDirectory()) refuse(`"${name}" is a directory, not a file. Use Glob to find files in directories.`);
  // A pipe or a device would be read for ever.
  if (!status.isFile()) refuse(`Cannot access "${name}": not a regular file`);
  return status.size;
}

function checkRange({ startLine, endLine }: LineRange): void {
  for (const [field, line] of Object.entries({ startLine, endLine })) {
    // A bound may be left out, but 0, 1.5 and the string "5" are all refused.
    if (line === undefined || (Number.isInteger(line) && line >= 1)) continue;
    refuse(`${field} must be a positive integer (got ${line})`);
  }
  if (startLine === undefined || endLine === undefined) return;
  if (startLine > endLine) refuse(`startLine (${startLine}) cannot be greater than endLine (${endLine})`);
  // Both ends count: 1 to 2000 is 2000 lines and passes, 1 to 2001 is refused.
  const count = endLine - startLine + 1;
  if (count <= MAX_FILE_LINES) return;
  refuse(
    `Line range too large (${count} lines, max ${MAX_FILE_LINES}). Reduce the range or split into multiple calls.`,
  );
}

async function loadImage(file: AttachedFile, extension: string): Promise<AttachmentResult> {
  const { path, name, size } = file;
  if (hasBounds(file)) refuse('Line ranges not supported for images. Remove startLine/endLine.');
  if (size > MAX_IMAGE_BYTES) {
    refuse(`Image too large (${(size / 1e6).toFixed(1)}MB, max ${MAX_IMAGE_BYTES / 1e6}MB): ${name}`);
  }
  const bytes = await readFile(path).catch((error) => refuse(`Failed to read image "${name}": ${errorText(error)}`));
  // The media type for jpg files is `image/jpeg`; the other extensions match theirs.
  const mediaType = `image/${extension === 'jpg' ? 'jpeg' : extension}`;
  return { type: 'image', base64: bytes.toString('base64'), mediaType };
}

async function readText(file: AttachedFile): Promise<string> {
  const { path, name, size } = file;
  // Checked before reading, so an oversized file is not loaded just to be refused. With a range
  // the whole file is read and cut down afterwards.
  if (!hasBounds(file) && size > MAX_FILE_BYTES) {
    const tip = 'Tip: Try reading a smaller section first to understand the file structure.';
    refuse(`File too large (${kilobytes(size)}KB, max ${MAX_FILE_BYTES / 1000}KB).\n\n${rangeAdvice(path)}\n\n${tip}`);
  }
  const text = await readFile(path, 'utf8').catch((error) => refuseAccess(error, name, 'Failed to read file'));
  // Text hardly ever contains a NUL character, so one near the start marks the file as binary.
  if (text.slice(0, BINARY_PROBE_CHARS).includes('\0')) {
    const supported = 'Only text files and images (png, jpg, gif, webp) are supported.';
    refuse(`"${name}" appears to be a binary file, not text. ${supported}`);
  }
  if (!text.trim()) refuse(`"${name}" is empty or contains only whitespace. Nothing to process.`);
  return text;
}

async function loadText(file: AttachedFile): Promise<AttachmentResult> {
  checkRange(file);
  const text = await readText(file);
  // A final newline adds an empty last line: "a\nb\n" counts as 3 lines.
  const lines = text.split('\n');
  const total = lines.length;
  if (!hasBounds(file) && total > MAX_FILE_LINES) {
    const problem = `File too large (${total} lines, ${kilobytes(text.length)}KB, max ${MAX_FILE_LINES} lines).`;
    const outline = [`File structure (${total} lines total):`, ...outlineFile(lines)].join('\n');
    // The outline lets the caller pick a range for the next attempt without having seen the file.
    refuse([problem, rangeAdvice(file.path), outline].join('\n\n'));
  }
  const { startLine = 1, endLine = total } = file;
  if (startLine > total) refuse(`startLine (${startLine}) exceeds file length (${total} lines)`);
  // Lines count from 1 and `slice` from 0 with its end left out, so 3 to 5 becomes `slice(2, 5)`.
  // An `endLine` past the end is cut to the last line, and the note shows the cut value.
  const selected = lines.slice(startLine - 1, endLine).join('\n');
  const note = hasBounds(file) ? `[Lines ${startLine}-${Math.min(endLine, total)} of ${total}]\n` : '';
  // `bytes` measures the selected lines in UTF-8, without the note.
  return { type: 'text', content: note + selected, filename: file.name, bytes: Buffer.byteLength(selected) };
}

async function load(entry: AttachmentEntry, basePath = ''): Promise<AttachmentResult> {
  // Gives both forms of an entry the same shape; a bare string has no range.
  const { path: given, ...range } = typeof entry === 'string' ? { path: entry } : { ...entry };
  if (typeof given !== 'string' || !given) refuse(`Invalid path (got ${typeof given})`);
  // An absolute path ignores `basePath`, and an empty `basePath` means the current folder of the
  // process.
  const path = resolve(basePath, expandHome(given));
  const name = escapeXml(basename(path));
  const size = await sizeOfFile(path, name);
  // The loaders read the path that `fileForModel` returns, while name and size come from the
  // resolved one.
  const file = { ...range, path: fileForModel(path), name, size };
  const extension = extname(path).slice(1).toLowerCase();
  // The extension alone decides, in either case: "A.PNG" is an image, while an svg is read as
  // text.
  return IMAGE_EXTENSIONS.includes(extension) ? loadImage(file, extension) : loadText(file);
}

/** Never rejects. A relative path is one below `basePath`. */
export const processAttachment = (
  entry: AttachmentEntry,
  index: number,
  basePath?: string,
): Promise<AttachmentResult> =>
  load(entry, basePath).catch((error) => ({ type: 'error', message: `Attachment ${index + 1}: ${errorText(error)}` }));
