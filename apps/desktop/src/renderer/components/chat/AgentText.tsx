import { Markdown } from '@velto/ui';
import { useAppShellContext } from '../../context/AppShellContext.tsx';
import { desktopApi } from '../../lib/desktop-api.ts';
import { openFileLink } from './open-file-link.ts';

interface AgentTextProps {
  text: string;
  /** The chat in which it was written. */
  sessionId?: string;
}

/** What an agent wrote, outside of its chat. Links start from its folder, which is only asked for at a click. */
export function AgentText({ text, sessionId }: AgentTextProps) {
  const { onOpenFile, onOpenUrl } = useAppShellContext();
  const openFile = async (path: string, line?: number) => {
    const session = sessionId
      ? await desktopApi()
          .getSessionMessages(sessionId, 1)
          .catch(() => null)
      : null;
    await openFileLink(path, session, (file) => onOpenFile(file, line));
  };
  return (
    <Markdown onFileClick={(path, line) => void openFile(path, line)} onUrlClick={onOpenUrl}>
      {text}
    </Markdown>
  );
}
