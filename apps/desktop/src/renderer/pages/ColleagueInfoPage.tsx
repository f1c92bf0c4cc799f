/*
 * Shows a colleague's profile, whose fields are edited in place, and offers to start a chat with
 * the colleague or delete it. The page finds the colleague in the workspace's list and hands the
 * record down; `Profile` passes one shared `save` to its own fields and to the sections below
 * them. Changes go to `save` as functions that answer the fields to write, or undefined for none.
 * Starting a chat goes through the same `save` first, so a failed save keeps the chat from
 * starting.
 */
import type { Colleague } from '@velto/shared/colleagues/types';
import { getDateLocale } from '@velto/shared/i18n/date-locale';
import { MessageSquarePlus, Trash2 } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { ColleagueFace } from '../components/colleagues/ColleagueFace.tsx';
import { Instructions, Pickers, Steps } from '../components/colleagues/ColleagueSections.tsx';
import { useColleagueSaving } from '../components/colleagues/use-colleague-saving.ts';
import { useColleagues } from '../components/colleagues/use-colleagues.ts';
import { Info_Page } from '../components/info/index.ts';
import { useSavedField } from '../components/info/use-saved-field.ts';
import { Button } from '../components/ui/button.tsx';
import { showFailure } from '../components/ui/show-failure.ts';
import { useAppShellContext } from '../context/AppShellContext.tsx';
import { consumePendingFocusForSession } from '../lib/focus/focus-input.ts';

interface ProfileProps {
  colleague: Colleague;
  workspaceId: string;
  /**
   * Called once the pending save has gone through; if that fails, the failure is shown instead.
   */
  onGiveJob: () => void;
  /**
   * Called straight from the click, without waiting for a save.
   */
  onDelete: () => void;
}

const PLAIN_FIELD =
  'hover:bg-fill-1 focus:bg-fill-1 placeholder:text-faint w-full rounded-sm px-1.5 py-0.5 outline-none';

/**
 * Mounted with the colleague's id as its key, so that a switch to another colleague starts with
 * fresh fields instead of carrying over half-typed text.
 */
function Profile({ colleague, workspaceId, onGiveJob, onDelete }: ProfileProps) {
  const { t, i18n } = useTranslation();
  const save = useColleagueSaving(workspaceId, colleague.id);
  // A name of nothing but spaces yields no change, so the stored one stays. Other text is passed
  // on as typed, spaces at its ends included. The role has no such check and may be emptied.
  const name = useSavedField(colleague.name, (text) => save(() => (text.trim() ? { name: text } : undefined)));
  const role = useSavedField(colleague.role, (text) => save(() => ({ role: text })));
  const nameField = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // Selecting the whole name lets the first key typed replace it. The pending focus is looked up
    // by the colleague's id, though the function speaks of sessions.
    if (consumePendingFocusForSession(colleague.id)) nameField.current?.select();
  }, [colleague.id]);
  // Without `bornFrom` this stays undefined, and the footer shows its other sentence, which has no
  // date.
  const when = colleague.bornFrom && new Date(colleague.bornFrom.at).toLocaleString(getDateLocale(i18n.language));
  // The chat is briefed from the stored record, so it waits for the field that this very click left.
  const giveJob = () => void save(() => undefined).then(onGiveJob, showFailure);
  return (
    <Info_Page.Content>
      <div className="flex flex-wrap items-center gap-3">
        <ColleagueFace colleague={colleague} workspaceId={workspaceId} save={save} />
        <div className="min-w-48 flex-1">
          <input
            {...name}
            ref={nameField}
            aria-label={t('colleagues.name')}
            className={`${PLAIN_FIELD} text-xl font-semibold`}
          />
          <input
            {...role}
            aria-label={t('colleagues.role')}
            placeholder={t('colleagues.rolePlaceholder')}
            className={`${PLAIN_FIELD} text-muted`}
          />
        </div>
        <Button onClick={giveJob}>
          <MessageSquarePlus />
          {t('colleagues.giveJob')}
        </Button>
      </div>
      <Pickers colleague={colleague} save={save} />
      <Instructions colleague={colleague} save={save} />
      <Steps colleague={colleague} save={save} />
      <footer className="border-line flex items-center justify-between gap-3 border-t pt-3">
        <p className="text-faint text-sm">{when ? t('colleagues.born', { when }) : t('colleagues.writtenDown')}</p>
        <Button variant="ghost" size="sm" className="hover:text-destructive-ink" onClick={onDelete}>
          <Trash2 />
          {t('colleagues.delete')}
        </Button>
      </footer>
    </Info_Page.Content>
  );
}

export function ColleagueInfoPage({ colleagueId }: { colleagueId: string }) {
  const { t } = useTranslation();
  const { activeWorkspaceId } = useAppShellContext();
  const { colleagues, load, startChat, remove } = useColleagues(activeWorkspaceId);
  const colleague = colleagues.find(({ id }) => id === colleagueId);
  // False once the colleague is found, and spreading false adds no props. A colleague already in
  // the list thus stays in view while the list loads again or after that has failed; the three
  // states matter just when there is nothing to show.
  const absence = !colleague && { loading: load.isLoading, error: load.error, empty: t('colleagues.notFound') };
  return (
    <Info_Page {...absence}>
      <Info_Page.Header title={colleague?.name ?? t('composer.colleague')} />
      {colleague && (
        <Profile
          key={colleague.id}
          colleague={colleague}
          workspaceId={activeWorkspaceId}
          onGiveJob={() => startChat(colleague)}
          onDelete={() => remove(colleague)}
        />
      )}
    </Info_Page>
  );
}
