/*
 * Registers the RPC handlers for reading, writing, previewing, attaching and searching files.
 * Handlers built with onPath share one course: callerFile turns the requested path into the one to
 * use, the operation runs on it, and a failure is logged and thrown again under a readable name.
 * The attachment and thumbnail readers answer null instead of throwing when their work fails, and
 * stat does the same for a path it cannot use. Searches share a single FileSearches object, which
 * has to outlive the separate requests.
 */
import { createReadStream, existsSync } from 'node:fs';
import { access, constants, readFile, stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { channelsOf, RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { FilePart, FileStat } from '@velto/shared/protocol/contract/files';
import { getExtension, imageTypesOf } from '@velto/shared/utils/content/file-types';
import { atomicWriteFile } from '@velto/shared/utils/disk/files';
import { SavedElsewhere, saveInPlaceOf } from '@velto/shared/utils/disk/save-over';
import { messageOf } from '@velto/shared/utils/message-of';
import { requestClientOpenFileDialog, type FileDialogSpec } from '../../transport/capabilities.ts';
import type { RequestContext, RpcServer } from '../../transport/types.ts';
import { callerFile, callerWorkspace, isOwnWindow } from '../caller-workspace.ts';
import type { HandlerDeps } from '../deps.ts';
import { listDirectory } from './list-directory.ts';
import { FileSearches } from './search.ts';
import { checkAttachment, storeAttachment } from './store-attachment.ts';
import { makeThumbnail, readUserAttachment, readWholeAttachment } from './user-attachment.ts';

const C = RPC_CHANNELS.file;

export const HANDLED_CHANNELS = [...channelsOf(C, C.LIST_WORKSPACE_FILES), ...channelsOf(RPC_CHANNELS.fs)];

/**
 * Keyed by extension with its dot. The dialog cuts the dot off, so ".png" is offered as "png",
 * while typeOf looks the extension up as it is.
 */
const IMAGE_TYPES = imageTypesOf(['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.bmp', '.ico', '.avif']);

const DIALOG: FileDialogSpec = {
  properties: ['openFile', 'multiSelections'],
  filters: [
    { name: 'All Files', extensions: ['*'] },
    { name: 'Images', extensions: Object.keys(IMAGE_TYPES).map((extension) => extension.slice(1)) },
    {
      name: 'Documents',
      extensions: ['pdf', 'docx', 'xlsx', 'pptx', 'doc', 'xls', 'ppt', 'txt', 'md', 'rtf'],
    },
    {
      name: 'Code',
      extensions: 'js ts tsx jsx py json css html xml yaml yml sh sql go rs rb php java c cpp h swift kt'.split(' '),
    },
  ],
};

const typeOf = (path: string) => IMAGE_TYPES[getExtension(path)] ?? 'application/octet-stream';

/** Piece by piece, since turning a large file into text at once would hold up every other client. */
async function readText(path: string, encoding: 'utf8' | 'base64'): Promise<string> {
  // Pieces can be joined as they come because the stream's decoder holds back an unfinished
  // character or base64 group until the next piece. That matters here: 2 ** 20 bytes do not divide
  // by three, so separately encoded pieces would carry padding in the middle.
  let text = '';
  for await (const piece of createReadStream(path, { encoding, highWaterMark: 2 ** 20 })) text += piece;
  return text;
}

/**
 * The end of a read stream is inclusive, hence the minus one: from 100 with length 50 reads bytes
 * 100 to 149. A range that reaches past the end of the file yields just the bytes there are.
 */
const readPart = (path: string, { from, length }: FilePart) =>
  buffer(createReadStream(path, { start: from, end: from + length - 1, highWaterMark: 2 ** 20 }));

/** Asked about every path that an answer names, so a missing or forbidden one is no failure. */
async function statFile(file: Promise<string>): Promise<FileStat | null> {
  // Takes the path as a promise so that a rejected path check and a failed stat end in the same
  // catch, and both become null.
  const stats = await file.then((path) => stat(path)).catch(() => undefined);
  return stats?.isFile() ? { size: stats.size, mtime: stats.mtimeMs } : null;
}

/** Between 16 and 4096 pixels; 64 for anything that is no number. */
const previewEdge = (maxSize: unknown): number =>
  typeof maxSize === 'number' && Number.isFinite(maxSize) ? Math.min(Math.max(Math.floor(maxSize), 16), 4096) : 64;

/** Files of the machine that the server runs on. */
export function registerFilesHandlers(server: RpcServer, deps: HandlerDeps): void {
  const { imageProcessor, logger } = deps.platform;

  /** A request about a path that must lie where the caller's workspace may look; failures name what was tried. */
  const onPath =
    <Args extends unknown[], Result>(
      what: string,
      logName: string,
      use: (path: string, ...args: Args) => Promise<Result>,
    ) =>
    async (context: RequestContext, path: string, ...args: Args) => {
      // Both awaits belong inside the try. Returning the promise of use without awaiting it would
      // let its rejection pass by the catch, unlogged and without the readable message.
      try {
        return await use(await callerFile(deps, context, String(path)), ...args);
      } catch (error) {
        // A missing file is logged at debug level only, but the caller still gets an error for it.
        const isMissing = (error as NodeJS.ErrnoException).code === 'ENOENT';
        if (isMissing) logger.debug(`${logName}: file not found:`, path);
        else logger.error(`${logName} error:`, path, messageOf(error));
        // Goes out unwrapped, so it keeps its class and its own message; a plain Error around it
        // would hide which failure this was.
        if (error instanceof SavedElsewhere) throw error;
        throw new Error(`Failed to ${what}: ${messageOf(error)}`, { cause: error });
      }
    };

  server.handle(
    C.READ,
    onPath('read file', 'readFile', (path) => readText(path, 'utf8')),
  );
  server.handle(
    C.WRITE,
    onPath('write file', 'writeFile', async (path, content: string, basedOn?: string | null) => {
      // Replacing asks only the folder, and would get past a file that is meant to be read only.
      if (existsSync(path)) await access(path, constants.W_OK);
      // The loose comparison covers both null and a left out argument, which mean a plain
      // overwrite. An empty string is still a base, so a file that was empty when it was read goes
      // through saveInPlaceOf.
      await (basedOn == null ? atomicWriteFile(path, content) : saveInPlaceOf(path, content, basedOn));
    }),
  );
  // With a part, only that range is read from the disk; without one, the whole file is loaded into
  // one buffer.
  server.handle(
    C.READ_BINARY,
    onPath('read file as binary', 'readFileBinary', (path, part?: FilePart | null) =>
      part ? readPart(path, part) : readFile(path),
    ),
  );
  server.handle(
    C.READ_DATA_URL,
    onPath(
      'read file as data URL',
      'readFileDataUrl',
      async (path) => `data:${typeOf(path)};base64,${await readText(path, 'base64')}`,
    ),
  );
  server.handle(
    C.READ_PREVIEW_DATA_URL,
    onPath('read file preview', 'readFilePreviewDataUrl', async (path, maxSize?: unknown) => {
      // The size comes from the client and may be anything: 10 becomes 16, 200.7 becomes 200, 9000
      // becomes 4096, and the string "200" becomes 64.
      const edge = previewEdge(maxSize);
      const preview = await imageProcessor.process(path, { resize: { width: edge, height: edge } });
      return `data:image/png;base64,${preview.toString('base64')}`;
    }),
  );

  server.handle(C.STAT, (context, path) => statFile(callerFile(deps, context, String(path))));

  server.handle(C.OPEN_DIALOG, async ({ clientId }) => {
    const { canceled, filePaths } = await requestClientOpenFileDialog(server, clientId, DIALOG);
    // A cancelled dialog is an ordinary answer, an empty list, and not an error.
    return canceled ? [] : filePaths;
  });

  server.handle(C.READ_ATTACHMENT, async (context, path) => {
    try {
      const attachment = await readWholeAttachment(await callerFile(deps, context, String(path)));
      if (!attachment) return null;
      // Has a catch of its own, so a failed thumbnail costs only the thumbnail; the outer catch
      // would turn the whole attachment into null.
      const thumbnail = await makeThumbnail(imageProcessor, attachment.path).catch((error: unknown) => {
        logger.info('Thumbnail generation failed (using fallback):', messageOf(error));
      });
      return thumbnail ? { ...attachment, thumbnailBase64: thumbnail.toString('base64') } : attachment;
    } catch (error) {
      logger.error('readFileAttachment error:', messageOf(error));
      return null;
    }
  });
  server.handle(C.READ_USER_ATTACHMENT, async (context, path: unknown) => {
    // An own window has its path handed on as given. For other callers it goes through callerFile
    // first, and a refusal reaches readUserAttachment as null in place of a path.
    if (isOwnWindow(context)) return readUserAttachment(imageProcessor, logger, path);
    const checked = await callerFile(deps, context, String(path)).catch(() => null);
    return readUserAttachment(imageProcessor, logger, checked);
  });

  server.handle(C.GENERATE_THUMBNAIL, async (_context, base64) => {
    try {
      // Decoding skips characters that are not base64 without complaint, so garbled text shows up
      // as a failure only when the thumbnail is made.
      return (await makeThumbnail(imageProcessor, Buffer.from(base64, 'base64'))).toString('base64');
    } catch (error) {
      logger.info('generateThumbnail failed:', messageOf(error));
      return null;
    }
  });
  server.handle(C.CHECK_ATTACHMENT, (_context, attachment) => checkAttachment(deps.platform, attachment));
  server.handle(C.STORE_ATTACHMENT, (context, sessionId, attachment) =>
    storeAttachment(deps, callerWorkspace(deps, context), sessionId, attachment),
  );

  // One object for all clients and requests: it remembers the latest search of each client, and a
  // new one per request could not end the search before it.
  const searches = new FileSearches(logger);
  server.handle(RPC_CHANNELS.fs.SEARCH, ({ clientId }, basePath, query) => searches.run(clientId, basePath, query));
  server.handle(RPC_CHANNELS.fs.LIST_DIRECTORY, (_context, path) => listDirectory(path));
}
