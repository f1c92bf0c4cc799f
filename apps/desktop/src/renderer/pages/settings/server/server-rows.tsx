/*
 * Two settings rows: one shows a value to copy, the other a file path to choose or clear. Neither
 * keeps the value itself: the path goes back to the caller through onChange, with an empty string
 * for no file. Rejections from the clipboard and the file dialog end in showFailure.
 */
import { IconButton } from '@velto/ui';
import { Copy, Eye, EyeOff, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SettingsRow } from '../../../components/settings/index.ts';
import { Button } from '../../../components/ui/button.tsx';
import { showFailure } from '../../../components/ui/show-failure.ts';
import { toast } from '../../../components/ui/toaster.tsx';
import { desktopApi } from '../../../lib/desktop-api.ts';

export function CopyRow({ label, value, isSecret }: { label: string; value: string; isSecret?: boolean }) {
  const { t } = useTranslation();
  // A secret starts masked. Without isSecret this is undefined, so the value shows at once.
  const [isHidden, setHidden] = useState(isSecret);
  // Copies the real value even while it is masked. The mask is sixteen dots whatever the value, so
  // it doesn't give its length away.
  const copy = () =>
    navigator.clipboard
      .writeText(value)
      .then(() => toast.success(t('settings.server.copiedToClipboard', { label })), showFailure);
  return (
    <SettingsRow label={label}>
      <div className="flex items-center gap-1">
        <code className="text-muted mr-1 max-w-64 text-sm break-all">{isHidden ? '•'.repeat(16) : value}</code>
        {isSecret && (
          <IconButton
            icon={isHidden ? <Eye /> : <EyeOff />}
            label={t(isHidden ? 'common.show' : 'common.hide')}
            onClick={() => setHidden(!isHidden)}
          />
        )}
        <IconButton icon={<Copy />} label={t('common.copy')} onClick={() => void copy()} />
      </div>
    </SettingsRow>
  );
}

export function FileRow({ label, path, onChange }: { label: string; path: string; onChange: (path: string) => void }) {
  const { t } = useTranslation();
  // An empty selection has no first path, so onChange isn't called and the old path stays.
  const browse = () =>
    desktopApi()
      .openFileDialog()
      .then(([first]) => first && onChange(first), showFailure);
  return (
    <SettingsRow label={label} description={path || t('settings.server.notConfigured')}>
      {path && <IconButton icon={<X />} label={t('common.clear')} onClick={() => onChange('')} />}
      <Button type="button" variant="outline" size="sm" onClick={() => void browse()}>
        {t('settings.browse')}
      </Button>
    </SettingsRow>
  );
}
