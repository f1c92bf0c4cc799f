import type { Colleague, ColleaguePatch } from '@velto/shared/colleagues/types';
import { i18n } from '@velto/shared/i18n/instance';
import { useStore } from 'jotai';
import { useRef } from 'react';
import { colleagueLists } from '../../atoms/entities/workspace-entities.ts';
import { desktopApi } from '../../lib/desktop-api.ts';

/** Is given the colleague as the save before it left it, and answers nothing when there is nothing to change. */
export type SaveColleague = (change: (current: Colleague) => ColleaguePatch | undefined) => Promise<void>;

/** One save after the other: a list is sent whole, so of two quick clicks the second would undo the first. */
export function useColleagueSaving(workspaceId: string, id: string): SaveColleague {
  const store = useStore();
  const last = useRef<Promise<unknown>>(Promise.resolve());
  const list = colleagueLists(workspaceId);
  return (change) => {
    const saving = last.current.then(async () => {
      const current = store.get(list).items.find((colleague) => colleague.id === id);
      // Somebody else has deleted it, and what was written meanwhile is shown to its author.
      if (!current) throw new Error(i18n.t('colleagues.notFound'));
      const patch = change(current);
      if (!patch) return;
      const saved = await desktopApi().updateColleague(workspaceId, id, patch);
      const { items } = store.get(list);
      await store.set(
        list,
        items.map((colleague) => (colleague.id === id ? saved : colleague)),
      );
    });
    last.current = saving.catch(() => undefined);
    return saving;
  };
}
