import { i18n } from '@velto/shared/i18n/instance';
import type { Session } from '../../../shared/types.ts';
import { resolveFileLink } from '../../lib/links/file-link.ts';
import { toast } from '../ui/toaster.tsx';

type Folders = Pick<Session, 'workingDirectory' | 'sessionFolderPath'>;

/** Opens the file that a link in an agent's text means, and says when that is another than the agent named. */
export async function openFileLink(link: string, session: Folders | null, open: (path: string) => void): Promise<void> {
  const file = await resolveFileLink(link, session?.workingDirectory || session?.sessionFolderPath);
  if (file.closest) toast.info(i18n.t('chat.openedClosestMatch', { path: file.closest }));
  open(file.path);
}
