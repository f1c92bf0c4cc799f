/*
 * Shows one terminal by its id, under a header with its title. If no terminal has that id, the
 * title is empty and a short text replaces the view. A workspace with a remote server also gets a
 * badge in the header.
 */
import { useTranslation } from 'react-i18next';
import { PanelHeader } from '../components/panel/PanelHeader.tsx';
import { TerminalView } from '../components/terminal/TerminalView.tsx';
import { useTerminals } from '../components/terminal/use-terminals.ts';
import { useActiveWorkspace } from '../context/AppShellContext.tsx';

export function TerminalPage({ terminalId }: { terminalId: string }) {
  const { t } = useTranslation();
  const terminal = useTerminals().terminals.find(({ id }) => id === terminalId);
  // An absent workspace counts as one without a remote server, so the badge is then left out.
  const isWorkElsewhere = Boolean(useActiveWorkspace()?.remoteServer);
  const place = isWorkElsewhere && <span className="text-muted truncate text-sm">{t('terminal.runsHere')}</span>;
  return (
    <>
      <PanelHeader title={terminal?.title ?? ''} badge={place} />
      {terminal ? (
        <TerminalView id={terminal.id} cwd={terminal.cwd} className="min-h-0 flex-1" />
      ) : (
        <p className="text-muted m-auto p-8">{t('terminal.gone')}</p>
      )}
    </>
  );
}
