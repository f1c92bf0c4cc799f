/*
 * Asks for a name and a role, has the engine make a colleague out of a block and its context, and
 * offers a chat with it in a toast. The local canvas supplies only the count in the description;
 * the request itself carries ids and the two texts.
 */
import { contextFor } from '@velto/shared/air/spec';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { openColleagueChat } from '../../../colleagues/use-colleagues.ts';
import { FormDialog } from '../../../ui/form-dialog.tsx';
import { Input } from '../../../ui/input.tsx';
import { failWith } from '../../../ui/show-failure.ts';
import { toast } from '../../../ui/toaster.tsx';
import { useAirActions } from '../../air-context.ts';

/** Names the colleague that a block and all that feeds it become. Open for as long as it is mounted. */
export function CrystalliseDialog({ blockId, onClose }: { blockId: string; onClose: () => void }) {
  const { t } = useTranslation();
  const { workspaceId, canvasId, flush, getState } = useAirActions();
  // The one added is the block itself: with three blocks feeding it, the count is 4.
  const count = contextFor(blockId, getState().canvas).length + 1;
  const [name, setName] = useState('');
  const [role, setRole] = useState('');
  const freeze = async () => {
    // The engine finds the block by its id, so recent edits have to reach it before the request
    // does.
    await flush();
    const colleague = await desktopApi().crystalliseAirBlock(workspaceId, canvasId, { blockId, name, role });
    // Runs from the toast when the dialog is already closed, so it reports its own failure.
    const openChat = () =>
      void openColleagueChat(workspaceId, colleague.id).catch(failWith(t('air.crystallise.chatFailed')));
    onClose();
    toast.success(t('air.crystallise.done', { name: colleague.name }), {
      action: { label: t('air.crystallise.openChat'), onClick: openChat },
    });
  };
  // Since freeze calls onClose only once the colleague exists, a refused request leaves the name
  // and role in place for another try.
  return (
    <FormDialog
      title={t('air.crystallise.title')}
      description={t('air.crystallise.description', { count })}
      submitLabel={t('air.crystallise.confirm')}
      canSubmit={Boolean(name.trim() && role.trim())}
      onSubmit={() => freeze().catch(failWith(t('air.crystallise.failed')))}
      onClose={onClose}
      className="max-w-[420px]"
    >
      <Input
        aria-label={t('colleagues.name')}
        placeholder={t('air.crystallise.namePlaceholder')}
        value={name}
        onChange={({ target }) => setName(target.value)}
      />
      <Input
        aria-label={t('colleagues.role')}
        placeholder={t('air.crystallise.rolePlaceholder')}
        value={role}
        onChange={({ target }) => setRole(target.value)}
      />
    </FormDialog>
  );
}
