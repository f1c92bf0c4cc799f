import { isAnthropicProvider } from '@velto/shared/config/llm-connections';
import { useTranslation } from 'react-i18next';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../ui/dialog.tsx';
import { toast } from '../ui/toaster.tsx';
import { ConnectionForm } from './ConnectionForm.tsx';

interface ConnectionDialogProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

/** Replaces the key or the address of the connection that new chats use. */
export function ConnectionDialog({ open, onOpenChange }: ConnectionDialogProps) {
  const { t } = useTranslation();
  const { llmConnections, refreshLlmConnections } = useAppShellContext();
  const keyed = llmConnections.filter(
    ({ providerType, authType }) => isAnthropicProvider(providerType) && authType.startsWith('api_key'),
  );
  const connection = keyed.find(({ isDefault }) => isDefault) ?? keyed[0];
  const finish = async () => {
    await refreshLlmConnections();
    onOpenChange(false);
    toast.success(t('onboarding.connected'));
  };
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="overflow-y-auto">
        <DialogHeader>
          <DialogTitle>{t('onboarding.connection')}</DialogTitle>
          {connection && <DialogDescription>{connection.name}</DialogDescription>}
        </DialogHeader>
        <ConnectionForm connection={connection} onConnected={finish} />
      </DialogContent>
    </Dialog>
  );
}
