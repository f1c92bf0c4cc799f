/*
 * Shows the current colour, a row of presets and a picker for any other colour. A preset click and
 * a finished pick both go through one function that ends the preview and reports the colour. While
 * the picker previews, the colour is kept only in local state, so the caller hears nothing until
 * it is settled.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../button.tsx';
import { Separator } from '../display/separator.tsx';
import { ColorPicker, Swatch, type ColorPickerProps } from './color-picker.tsx';

const RAINBOW_GRADIENT = 'linear-gradient(135deg, #ef4444, #f59e0b, #eab308, #22c55e, #3b82f6, #a855f7)';

export interface InlineColorPickerRowProps extends Pick<
  ColorPickerProps,
  'value' | 'onChange' | 'onClear' | 'clearLabel'
> {
  /**
   * Each colour is also its swatch's React key, so the list must not repeat one.
   */
  presets: readonly string[];
  customAriaLabel?: string;
}

/** What is chosen, the presets and the way to any other colour, in one line. */
export function InlineColorPickerRow({
  value,
  onChange,
  presets,
  onClear,
  clearLabel,
  customAriaLabel,
}: InlineColorPickerRowProps) {
  const { t } = useTranslation();
  // Wins over the value in the round sample: with a red value and a preview at blue, the sample is
  // blue while its label still names red.
  const [dragged, setDragged] = useState<string>();
  const settle = (color: string) => {
    // Without this the sample would stay on the last preview and hide later changes of the value.
    setDragged(undefined);
    onChange(color);
  };
  return (
    <div className="flex min-h-[30px] flex-wrap items-center gap-2">
      <span
        role="img"
        aria-label={value ? t('colorPicker.selected', { color: value }) : t('colorPicker.none')}
        className="border-line-focus size-[26px] rounded-full border border-dashed bg-clip-content p-0.5"
        style={{ backgroundColor: dragged ?? value }}
      />
      <Separator orientation="vertical" className="h-4 self-center" />
      {presets.map((preset) => (
        <Swatch key={preset} color={preset} onClick={() => settle(preset)} />
      ))}
      <ColorPicker
        value={value}
        onChange={settle}
        onPreview={setDragged}
        trigger={<Swatch color={RAINBOW_GRADIENT} aria-label={customAriaLabel ?? t('colorPicker.pick')} />}
      />
      {value && onClear && clearLabel && (
        <Button type="button" variant="ghost" size="sm" onClick={onClear}>
          {clearLabel}
        </Button>
      )}
    </div>
  );
}
