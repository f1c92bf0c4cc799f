import { useDirectoryPicker } from '../../hooks/desktop/use-directory-picker.ts';
import { ServerDirectoryBrowser } from '../server-directory/ServerDirectoryBrowser.tsx';

/** `browser` belongs outside of any form: its own would submit that one too. */
export function useFolderPicker(onSelect: (path: string) => void) {
  const picker = useDirectoryPicker(onSelect, { isForNewWorkspace: true });
  const browser = (
    <ServerDirectoryBrowser
      open={picker.showServerBrowser}
      mode={picker.serverBrowserMode}
      onSelect={picker.confirmServerBrowser}
      onCancel={picker.cancelServerBrowser}
    />
  );
  return { pick: () => void picker.pickDirectory(), browser };
}
