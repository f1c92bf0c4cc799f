/*
 * Lets the user choose a colour in a popover by dragging, by typing a hex value or from presets.
 * During a drag the colour is held here and only previewed; each way of choosing ends in `settle`,
 * which lets go of it and reports the result. From then on the editor shows `value` again, so the
 * caller has to store the reported colour and pass it back in.
 */
import { cn, type Align, type TriggerElement } from '@velto/ui';
import { Check } from 'lucide-react';
import { useState, type ComponentProps } from 'react';
import { HexColorInput, HexColorPicker } from 'react-colorful';
import { useTranslation } from 'react-i18next';
import { Button } from '../button.tsx';
import { FIELD } from '../field-style.ts';
import { Popover, PopoverContent, PopoverTrigger } from '../popover.tsx';

export interface ColorPickerProps {
  /** "#" and six digits; empty for no colour. */
  value: string;
  /** A colour that the user has settled on: not called during a drag, so it can be stored. */
  onChange: (color: string) => void;
  /** Each movement of a drag, to show it elsewhere. */
  onPreview?: (color: string) => void;
  presets?: readonly string[];
  /**
   * Shown in the editor as a starting point while `value` is empty.
   */
  fallbackColor?: string;
  /**
   * Takes the place of the swatch: `triggerClassName` then does nothing, and `ariaLabel` names
   * only the popover.
   */
  trigger?: TriggerElement;
  triggerClassName?: string;
  ariaLabel?: string;
  align?: Align;
  /**
   * Its button shows only while there is a `value` to clear.
   */
  onClear?: () => void;
  clearLabel?: string;
}

/**
 * Doubles each digit of a short colour: "#a3f" has 4 characters and becomes "#aa33ff". `\w`
 * doesn't match the "#", so that stays single, and any other length is returned unchanged.
 */
const sixDigits = (color: string) => (color.length === 4 ? color.replaceAll(/\w/g, '$&$&') : color);

/**
 * The props come last: an `aria-label` replaces the raw colour as the button's name, and a `style`
 * would replace the background.
 */
export function Swatch({ color, className, ...props }: ComponentProps<'button'> & { color: string }) {
  return (
    <button
      type="button"
      aria-label={color}
      style={{ background: color }}
      className={cn(
        'ring-line flex size-5 shrink-0 items-center justify-center rounded-full ring-1 transition-transform duration-100 forced-color-adjust-none ring-inset hover:scale-110 pointer-coarse:size-8',
        className,
      )}
      {...props}
    />
  );
}

function ColorEditor({
  value,
  onChange,
  onPreview,
  presets = [],
  fallbackColor = '#6366f1',
  onClear,
  clearLabel,
}: ColorPickerProps) {
  const { t } = useTranslation();
  const [dragged, setDragged] = useState<string>();
  // `||` rather than `??` for the value: an empty string means no colour and has to fall through
  // to the fallback.
  const color = dragged ?? (value || fallbackColor);
  const drag = (next: string) => {
    setDragged(next);
    onPreview?.(next);
  };
  const settle = (next: string) => {
    setDragged(undefined);
    onChange(next);
  };
  // Three digits may be the first half of six, so they count only once the user is done.
  const settleShort = ({ value: digits }: HTMLInputElement) => digits.length === 3 && settle(sixDigits(`#${digits}`));
  // The hex field reports its text with the "#": "#aa33ff" has 7 characters and settles at once,
  // while "#a3f" has 4 and waits for Enter or for the field to lose focus.
  return (
    <div className="flex w-[216px] flex-col gap-3">
      <HexColorPicker
        color={color}
        onChange={drag}
        onChangeEnd={settle}
        className="h-40! w-full! [&_.react-colorful\_\_hue]:h-3.5! [&_.react-colorful\_\_pointer]:size-4!"
      />
      <div className="relative font-mono">
        <span className="text-faint absolute top-[5px] left-2.5">#</span>
        <HexColorInput
          color={color}
          aria-label={t('common.hexValue')}
          className={cn(FIELD, 'h-[30px] pl-6')}
          onChange={(next) => next.length === 7 && settle(next)}
          onBlur={(event) => settleShort(event.currentTarget)}
          onKeyDown={(event) => event.key === 'Enter' && settleShort(event.currentTarget)}
        />
      </div>
      {presets.length > 0 && (
        <div className="flex flex-wrap gap-2">
          {presets.map((preset) => {
            // Case is ignored, so "#FF0000" marks the preset "#ff0000". The comparison is with
            // `value` and not the colour shown, so the mark doesn't move during a drag.
            const isActive = preset.toLowerCase() === value.toLowerCase();
            return (
              <Swatch
                key={preset}
                color={preset}
                aria-pressed={isActive}
                className="aria-pressed:ring-line-focus"
                onClick={() => settle(preset)}
              >
                {isActive && <Check className="size-3 stroke-3 text-[white] drop-shadow-[0_0_1px_black]" />}
              </Swatch>
            );
          })}
        </div>
      )}
      {onClear && value && (
        <Button type="button" variant="ghost" className="-m-1.5 h-6 self-start px-1.5 text-sm" onClick={onClear}>
          {clearLabel ?? t('colorPicker.reset')}
        </Button>
      )}
    </div>
  );
}

/**
 * One label names both the swatch and the popover; without it the swatch would be announced by its
 * colour code. The props go on to the editor whole, which keeps its own state.
 */
export function ColorPicker(props: ColorPickerProps) {
  const { value, trigger, triggerClassName, ariaLabel, align = 'start' } = props;
  const { t } = useTranslation();
  const label = ariaLabel ?? t('colorPicker.pick');
  return (
    <Popover>
      <PopoverTrigger>
        {trigger ?? (
          <Swatch
            color={value}
            aria-label={label}
            className={cn('ring-line-strong size-[26px] rounded-md hover:scale-100', triggerClassName)}
          />
        )}
      </PopoverTrigger>
      <PopoverContent align={align} sideOffset={6} aria-label={label} className="w-auto">
        <ColorEditor {...props} />
      </PopoverContent>
    </Popover>
  );
}
