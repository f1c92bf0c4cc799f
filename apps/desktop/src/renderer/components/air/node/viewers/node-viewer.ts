import { atom } from 'jotai';

export interface ViewedPicture {
  /** An absolute path, or an address. */
  source: string;
  takenAt?: number;
}

type NodeViewer =
  | { kind: 'answers'; blockIds: readonly string[] }
  | { kind: 'artefact'; blockId: string }
  | { kind: 'page'; path: string }
  | { kind: 'pictures'; pictures: readonly ViewedPicture[]; index: number };

/** What a node has opened over the window. It is drawn outside the node, which may leave the screen meanwhile. */
export const nodeViewerAtom = atom<NodeViewer | null>(null);
