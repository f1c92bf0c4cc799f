/*
 * Describes theme files: a set of optional colours, the overrides for dark mode, and the extra
 * fields of a preset.
 */
import { z } from 'zod';
import { isCssColor } from '../../colors/css-color.ts';
import { ALL_COLOR_KEYS, type ThemeColorKey } from '../themes/theme.ts';

export const CSSColorSchema = z.string().refine(isCssColor, {
  error: 'Not a colour. Write #RGB, #RRGGBB, #RRGGBBAA, oklch(0.7 0.15 20), rgb(240, 68, 68) or hsl(0, 84%, 60%)',
});

/**
 * Built from the list of colour keys, so a new key is accepted in both modes at once.
 * `Object.fromEntries` loses the key names, hence the cast.
 */
const colors = Object.fromEntries(ALL_COLOR_KEYS.map((key) => [key, CSSColorSchema.optional()])) as Record<
  ThemeColorKey,
  z.ZodOptional<typeof CSSColorSchema>
>;

export const ThemeDarkOverrideSchema = z.object(colors);

/**
 * The dark block takes colours only; mode and background image are set for the whole theme.
 */
export const ThemeOverrideSchema = z.object({
  ...colors,
  mode: z.enum(['solid', 'scenic']).optional(),
  backgroundImage: z.string().optional(),
  dark: ThemeDarkOverrideSchema.optional(),
});

export const PresetThemeSchema = ThemeOverrideSchema.extend({
  name: z.string().min(1).optional(),
  supportedModes: z.array(z.enum(['light', 'dark'])).optional(),
  codeHighlightTheme: z.object({ light: z.string().optional(), dark: z.string().optional() }).optional(),
});
