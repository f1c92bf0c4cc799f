import { describeFailure } from '@velto/shared/i18n/engine-text';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { isWindowWorkspace } from '../../lib/connection/window-workspace.ts';
import { onWorkspaceFolderBack } from '../../lib/connection/workspace-folder.ts';
import { desktopApi } from '../../lib/desktop-api.ts';

export interface EntityList<Entity> {
  items: Entity[];
  isLoading: boolean;
  /** Of the last load. The list then is the last good one: a failure must not look like an empty workspace. */
  error?: string;
}

interface EntitySource<Entity> {
  /** As it stands in "Failed to load …". */
  name: string;
  load: (workspaceId: string) => Promise<Entity[]>;
  /** A push without a list has it read again. Returns what ends the listening. */
  listen: (onChange: (workspaceId: string, items?: Entity[]) => void, workspaceId: string) => () => void;
}

const asList = <Entity>(value: Entity[]): Entity[] => (Array.isArray(value) ? value : []);

/** The window's workspace has a second id on a remote server. */
const isSameWorkspace = (a: string, b: string): boolean => a === b || (isWindowWorkspace(a) && isWindowWorkspace(b));

function createEntityList<Entity>(source: EntitySource<Entity>, workspaceId: string | null) {
  const stateAtom = atom<EntityList<Entity>>({ items: [], isLoading: workspaceId !== null });
  /** Rises with each load and push, so that an answer that was overtaken is dropped. */
  const turnAtom = atom(0);

  const listAtom = atom(
    (get) => get(stateAtom),
    async (get, set, pushed?: Entity[]): Promise<void> => {
      if (workspaceId === null) return;
      const turn = get(turnAtom) + 1;
      set(turnAtom, turn);
      if (pushed !== undefined) return set(stateAtom, { items: asList(pushed), isLoading: false });
      set(stateAtom, (state) => (state.isLoading ? state : { ...state, isLoading: true }));
      try {
        const items = asList(await source.load(workspaceId));
        if (get(turnAtom) === turn) set(stateAtom, { items, isLoading: false });
      } catch (failure) {
        console.error(`Failed to load ${source.name}:`, failure);
        const error = describeFailure(failure) ?? `Failed to load ${source.name}`;
        if (get(turnAtom) === turn) set(stateAtom, ({ items }) => ({ items, isLoading: false, error }));
      }
    },
  );

  listAtom.onMount = (update) => {
    if (workspaceId === null) return undefined;
    void update();
    const stopListening = source.listen(
      (id, items) => void (isSameWorkspace(id, workspaceId) && update(items)),
      workspaceId,
    );
    // Also after a short cut: it may have taken a load with it.
    const stopRecovering = desktopApi().onReconnected(() => void update());
    const stopWaiting = onWorkspaceFolderBack(() => void update());
    return () => {
      stopListening();
      stopWaiting();
      stopRecovering();
    };
  };
  return listAtom;
}

/**
 * One list for each workspace, loaded and followed for as long as anything reads it: one request and one subscription,
 * however many screens there are. Writing it without a value loads again.
 */
export const entityListFamily = <Entity>(source: EntitySource<Entity>) =>
  atomFamily((workspaceId: string | null) => createEntityList(source, workspaceId));

export type EntityListFamily<Entity> = ReturnType<typeof entityListFamily<Entity>>;
