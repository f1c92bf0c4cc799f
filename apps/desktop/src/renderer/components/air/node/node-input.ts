import { activeNodeTitle, findBlock, newBlockId, type AirBlock } from '@velto/shared/air/spec';
import type { FileAttachment } from '@velto/shared/config/types';
import { i18n } from '@velto/shared/i18n/instance';
import type { createStore } from 'jotai';
import { cardKey, leavingTextsAtomFamily } from '../../../atoms/air.ts';
import { desktopApi } from '../../../lib/desktop-api.ts';
import { toBase64 } from '../../../lib/to-base64.ts';
import type { Card } from '../plane/cards.ts';
import type { AirOperations } from '../use-air-canvas.ts';

type Store = ReturnType<typeof createStore>;
type Place = Pick<AirOperations, 'workspaceId' | 'canvasId'>;
type NodeFile = Pick<FileAttachment, 'name' | 'base64' | 'text'> & { path?: string };

/** What a node's composer is known by, and its unsent text is kept under. */
export const draftIdOf = (cardId: string): string => `air-${cardKey(cardId)}`;

/** A chat's first block stands empty until its first message is sent. */
export const isUnsent = ({ prompt, files, status }: AirBlock): boolean => !prompt && !files && status === 'idle';

/** Empty while nothing has been said in it. */
export const nodeTitle = ({ group, blocks }: Pick<Card, 'group' | 'blocks'>): string =>
  activeNodeTitle(group, blocks[0]);

export const nameOf = (card: Card): string =>
  nodeTitle(card) || i18n.t(card.group ? 'menu.newChat' : 'common.untitled');

async function storeFile({ workspaceId, canvasId }: Place, { name, base64, text, path }: NodeFile): Promise<string> {
  if (base64 === undefined && text === undefined && path) return path;
  // A folder for each, so that two files of one name don't replace each other.
  const folder = `attachments/${newBlockId()}/`;
  const upload = { filename: name, relativePath: folder + name, ...(base64 === undefined ? { text } : { base64 }) };
  const assets = await desktopApi().uploadAirCanvasAsset(workspaceId, canvasId, upload);
  const stored = assets.find(({ relativePath }) => relativePath.startsWith(folder));
  if (!stored) throw new Error(`"${name}" was not stored`);
  return stored.absolutePath;
}

/** A block names its files by their paths, so they become files of the canvas first. */
export const storeFiles = (place: Place, files: readonly NodeFile[]): Promise<string[]> =>
  Promise.all(files.map((file) => storeFile(place, file)));

/** Shows what was sent while its files are stored, until the answered function is called. */
export function showLeaving(store: Store, cardId: string, text: string, files: readonly NodeFile[]): () => void {
  const leaving = leavingTextsAtomFamily(cardId);
  const shown = { text: [text, ...files.map(({ name }) => name)].filter(Boolean).join('\n') };
  store.set(leaving, (others) => [...others, shown]);
  return () => store.set(leaving, (others) => others.filter((other) => other !== shown));
}

/** To those that the block has by now: storing them takes its time. */
export const addFiles = (air: Pick<AirOperations, 'getState' | 'updateBlock'>, id: string, paths: string[]): void =>
  air.updateBlock(id, { files: [...(findBlock(air.getState().canvas, id)?.files ?? []), ...paths] });

/** Files dropped on a chat go to its composer, those on a block stay on it, and those on the ground get a new block. */
export async function storeDroppedFiles(
  air: AirOperations,
  files: File[],
  card: Card | undefined,
  makeBlock: () => string,
) {
  if (card?.group) {
    window.dispatchEvent(new CustomEvent('velto:paste-files', { detail: { files, sessionId: draftIdOf(card.id) } }));
    return;
  }
  const read = await Promise.all(files.map(async (file) => ({ name: file.name, base64: await toBase64(file) })));
  const paths = await storeFiles(air, read);
  air.asOneStep(() => addFiles(air, card?.blocks[0]?.id ?? makeBlock(), paths));
}
