import { StyledDropdownMenuSeparator } from '@velto/ui';
import { CloudUpload, Copy, Globe, Link2Off, RefreshCw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { SessionMeta } from '../../../../atoms/sessions.ts';
import { Submenu } from '../../../entities/menu-parts.tsx';
import { showFailure } from '../../../window/show-failure.ts';
import { MenuAction } from './session-menu-items.tsx';
import { useSessionSharing } from './use-session-sharing.ts';

const reporting = (act: () => Promise<void>) => () => void act().catch(showFailure);

export function ShareMenuItems({ session: { id, sharedUrl } }: { session: SessionMeta }) {
  const { t } = useTranslation();
  const { share, updateShare, revokeShare, copyLink, openLink } = useSessionSharing(id);
  if (!sharedUrl) return <MenuAction icon={CloudUpload} label={t('sessionMenu.share')} onClick={reporting(share)} />;
  return (
    <Submenu icon={<CloudUpload />} label={t('sessionMenu.shared')}>
      <MenuAction icon={Globe} label={t('sessionMenu.openInBrowser')} onClick={() => openLink(sharedUrl)} />
      <MenuAction icon={Copy} label={t('sessionMenu.copyLink')} onClick={() => void copyLink(sharedUrl)} />
      <MenuAction icon={RefreshCw} label={t('sessionMenu.updateShare')} onClick={reporting(updateShare)} />
      <StyledDropdownMenuSeparator />
      <MenuAction
        icon={Link2Off}
        variant="destructive"
        label={t('sessionMenu.stopSharing')}
        onClick={reporting(revokeShare)}
      />
    </Submenu>
  );
}
