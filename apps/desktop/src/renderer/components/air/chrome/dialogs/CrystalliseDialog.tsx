import { contextFor } from '@velto/shared/air/spec';
import { Spinner } from '@velto/ui';
import { useState, type FormEvent } from 'react';
import { useTranslation } from 'react-i18next';
import { desktopApi } from '../../../../lib/desktop-api.ts';
import { openColleagueChat } from '../../../colleagues/use-colleagues.ts';
import { Button } from '../../../ui/button.tsx';
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../../ui/dialog.tsx';
import { Input } from '../../../ui/input.tsx';
import { toast } from '../../../ui/toaster.tsx';
import { failWith } from '../../../window/show-failure.ts';
import { useAirActions } from '../../air-context.ts';

function useCrystallising(blockId: string, onDone: () => void) {
  const { t } = useTranslation();
  const { workspaceId, canvasId, flush } = useAirActions();
  const [isBusy, setBusy] = useState(false);
  const freeze = async (name: string, role: string) => {
    await flush();
    const colleague = await desktopApi().crystalliseAirBlock(workspaceId, canvasId, { blockId, name, role });
    const openChat = () =>
      void openColleagueChat(workspaceId, colleague.id).catch(failWith(t('air.crystallise.chatFailed')));
    onDone();
    toast.success(t('air.crystallise.done', { name: colleague.name }), {
      action: { label: t('air.crystallise.openChat'), onClick: openChat },
    });
  };
  const start = (name: string, role: string) => {
    setBusy(true);
    void freeze(name, role)
      .catch(failWith(t('air.crystallise.failed')))
      .finally(() => setBusy(false));
  };
  return { isBusy, start };
}

/** Names the colleague that a block and all that feeds it become. Open for as long as it is mounted. */
export function CrystalliseDialog({ blockId, onClose }: { blockId: string; onClose: () => void }) {
  const { t } = useTranslation();
  const count = contextFor(blockId, useAirActions().getState().canvas).length + 1;
  const [name, setName] = useState('');
  const [role, setRole] = useState('');
  const { isBusy, start } = useCrystallising(blockId, onClose);
  const isReady = Boolean(name.trim() && role.trim()) && !isBusy;
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (isReady) start(name, role);
  };
  return (
    <Dialog open onOpenChange={onClose}>
      <DialogContent showCloseButton={false} className="max-w-[420px]">
        <form className="contents" onSubmit={submit}>
          <DialogHeader className="pr-0">
            <DialogTitle>{t('air.crystallise.title')}</DialogTitle>
            <DialogDescription>{t('air.crystallise.description', { count })}</DialogDescription>
          </DialogHeader>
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
          <DialogFooter>
            <Button type="button" variant="ghost" onClick={onClose}>
              {t('common.cancel')}
            </Button>
            <Button type="submit" disabled={!isReady}>
              {isBusy && <Spinner />}
              {t('air.crystallise.confirm')}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
