/*
 * Offers a frame's colour and its instructions, each behind an icon button. The picker deals in
 * plain colours, while the frame stores a tone's name where one matches, and colours of the user's
 * own are kept in storage for the next time. The instructions are edited in a saved field.
 */
import type { AirFrame } from '@velto/shared/air/spec';
import { cn, IconButton } from '@velto/ui';
import { ScrollText } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import * as storage from '../../../lib/storage.ts';
import { useSavedField } from '../../info/use-saved-field.ts';
import { ColorPicker } from '../../ui/pickers/color-picker.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx';
import { Textarea } from '../../ui/textarea.tsx';
import { useAirActions } from '../air-context.ts';
import { FRAME_TONES, PRESETS, resolveTone } from './frame-tones.ts';

const MAX_OWN_COLOURS = 8;
/**
 * Tones and presets overlap, as with #6366f1 for accent, and the Set leaves one swatch of each.
 */
const OFFERED = [...new Set([...FRAME_TONES.map(resolveTone), ...PRESETS])];

/**
 * Read anew with each call, so a colour added from one frame isn't lost when another adds its own.
 */
const ownColours = () => storage.get<string[]>(storage.KEYS.airPalette, []);

export function FrameColour({ frame }: { frame: AirFrame }) {
  const { t } = useTranslation();
  const air = useAirActions();
  const choose = (colour: string) => {
    if (!OFFERED.includes(colour)) {
      // The new colour goes first and the Set drops its older copy, so a known one moves to the
      // front. When 8 are stored, a ninth pushes out the last.
      storage.set(storage.KEYS.airPalette, [...new Set([colour, ...ownColours()])].slice(0, MAX_OWN_COLOURS));
    }
    // A tone's colour is stored by name, so #10b981 becomes green, and any other as it is. The
    // comparison is exact: #10B981 would not match.
    air.retoneFrame(frame.id, FRAME_TONES.find((tone) => resolveTone(tone) === colour) ?? colour);
  };
  return (
    <ColorPicker
      value={resolveTone(frame.tone)}
      presets={[...OFFERED, ...ownColours()]}
      onChange={choose}
      trigger={
        <IconButton
          icon={<span className="size-3 rounded-full bg-(--tone)" />}
          label={t('air.frame.colour')}
          tooltip={false}
          className="-mr-1"
        />
      }
    />
  );
}

export function FrameInstructions({ frame: { id, instructions = '' } }: { frame: AirFrame }) {
  const { t } = useTranslation();
  const air = useAirActions();
  // Trimmed before it is stored, so text of blanks alone clears the instructions and the icon
  // loses its tone.
  const field = useSavedField(instructions, async (text) => air.reinstructFrame(id, text.trim()));
  return (
    <Popover>
      <PopoverTrigger>
        <IconButton
          icon={<ScrollText />}
          label={t('air.frame.instructions')}
          tooltip={false}
          className={cn(instructions && 'text-(--tone)')}
        />
      </PopoverTrigger>
      <PopoverContent align="start" className="flex w-80 flex-col gap-2">
        <p className="font-medium">{t('air.frame.instructions')}</p>
        <Textarea
          aria-label={t('air.frame.instructions')}
          placeholder={t('air.frame.instructionsHint')}
          className="min-h-24"
          {...field}
        />
      </PopoverContent>
    </Popover>
  );
}
