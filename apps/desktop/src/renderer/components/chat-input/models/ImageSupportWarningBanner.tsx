/*
 * Shows a strip that names the model and offers to turn its image support on. The banner draws
 * only what it is given; the wrapper takes the name and the toggle from the picker's current row.
 */
import { TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { ModelProps } from '../composer/composer-props.ts';
import { useModelPicker } from './use-model-picker.ts';

export function ImageSupportWarningBanner({ modelName, onEnable }: { modelName: string; onEnable: () => void }) {
  const { t } = useTranslation();
  return (
    <div role="status" className="bg-info/10 flex items-center gap-2 px-3 py-2 text-sm">
      <TriangleAlert className="text-info-ink size-3.5 shrink-0" />
      <span className="min-w-0 flex-1 [overflow-wrap:anywhere]">{t('chat.imageWarning.title', { modelName })}</span>
      <button type="button" className="shrink-0 underline underline-offset-2" onClick={onEnable}>
        {t('chat.imageWarning.action')}
      </button>
    </div>
  );
}

/** For a message with pictures: warns when its model is set to text only. */
export function ImageSupportWarning(props: ModelProps) {
  const { label, vision } = useModelPicker(props).currentRow;
  // A row without `vision` has nothing to switch, so the check is for an explicit `false`. As the
  // banner shows only while vision is off, the toggle can serve as "enable".
  return vision?.isOn === false && <ImageSupportWarningBanner modelName={label} onEnable={vision.toggle} />;
}
