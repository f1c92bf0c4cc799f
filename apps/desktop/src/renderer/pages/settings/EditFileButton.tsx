/*
 * Renders a button that opens the file at the given path through the app shell. Without a path the
 * falsy value itself is returned, so nothing appears.
 */
import { useTranslation } from 'react-i18next';
import { Button } from '../../components/ui/button.tsx';
import { useAppShellContext } from '../../context/AppShellContext.tsx';

export function EditFileButton({ path }: { path?: string }) {
  const { t } = useTranslation();
  const { onOpenFile } = useAppShellContext();
  return path && <Button variant="outline" size="sm" onClick={() => onOpenFile(path)}>{t('common.editFile')}</Button>;
}
