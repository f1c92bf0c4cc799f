/*
 * Joins the answers of the given blocks, in their order, into one Markdown text in a sheet; a
 * block without an output is skipped and leaves no separator.
 */
import type { AirBlock } from '@velto/shared/air/spec';
import { Markdown } from '@velto/ui';
import { useTranslation } from 'react-i18next';
import { AirSheet } from '../../ui/air-sheet.tsx';
import type { AirOutputs } from '../use-air-canvas.ts';

export function ColumnReader({
  blocks,
  outputs,
  onClose,
}: {
  blocks: AirBlock[];
  outputs: AirOutputs;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  return (
    <AirSheet open title={t('air.selection.readAsColumn')} onClose={onClose}>
      <Markdown>{blocks.flatMap(({ id }) => outputs[id] ?? []).join('\n\n---\n\n')}</Markdown>
    </AirSheet>
  );
}
