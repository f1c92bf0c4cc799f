import { atom } from 'jotai';

export type FilesMediaOverlayKind = 'files' | 'media' | null;
export type FilesViewMode = 'table' | 'list' | 'grid';

export const filesMediaOverlayAtom = atom<FilesMediaOverlayKind>(null);
/** While set, a click in the overlay picks the file. Set it as `() => handler`: a bare function counts as an update. */
export const filesMediaPickAtom = atom<((absolutePath: string) => void) | null>(null);
export const closeFilesMediaAtom = atom(null, (_get, set) => {
  set(filesMediaPickAtom, null);
  set(filesMediaOverlayAtom, null);
});
export const filesPreviewPathAtom = atom<string | null>(null);
/** Set by the overlay's host while it is mounted; the composer offers its browsers only then. */
export const hasFilesMediaOverlayAtom = atom(false);
