import { ForeignText } from '@velto/ui';
import { useTranslation } from 'react-i18next';

const toText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

/**
 * What a form has no fields for, with its values: whoever reads it before a run must find all that an agent will be
 * told, and what it may do.
 */
export function KeptSettings({ settings }: { settings: object }) {
  const { t } = useTranslation();
  const kept = Object.entries(settings).filter(([, value]) => value !== undefined);
  if (kept.length === 0) return null;
  const names = kept.map(([name, value]) => `${name}: ${toText(value)}`).join(', ');
  return <ForeignText className="text-faint text-sm">{t('tasks.keptSettings', { names })}</ForeignText>;
}
