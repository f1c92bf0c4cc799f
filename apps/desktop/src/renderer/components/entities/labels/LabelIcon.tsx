/*
 * Draws the dot of a label and the small sign for the type of its value. The colour is resolved
 * for the light or dark theme through one hook, which other components can use to match the dot.
 */
import { resolveEntityColor } from '@velto/shared/colors/display';
import type { IconSize } from '@velto/shared/icons/constants';
import type { LabelConfig, LabelValueType } from '@velto/shared/labels/types';
import { cn } from '@velto/ui';
import { Calendar, Hash, Link, Type } from 'lucide-react';
import { useTheme } from '../../../context/ThemeContext.tsx';

const DIAMETERS: Record<IconSize, number> = { xs: 4, sm: 6, md: 8, lg: 10, xl: 12 };
const HINTS = { number: Hash, date: Calendar, string: Type, link: Link };

/**
 * Undefined for a label without a colour, so each caller picks its own fallback.
 */
export function useLabelColor({ color }: Pick<LabelConfig, 'color'>): string | undefined {
  const { isDark } = useTheme();
  return color && resolveEntityColor(color, isDark);
}

interface LabelIconProps {
  label: Pick<LabelConfig, 'color'>;
  size?: IconSize;
  hasChildren?: boolean;
  className?: string;
}

export function LabelIcon({ label, size = 'sm', hasChildren, className }: LabelIconProps) {
  const color = useLabelColor(label);
  // Without a colour the dot takes that of the text around it and is dimmed by the class below.
  const fill = color ?? 'currentColor';
  const diameter = DIAMETERS[size];
  // The radius is one pixel short of the half: `lg` is 10 wide, so its centre is 5 and its radius
  // 4.
  const middle = diameter / 2;
  return (
    <span aria-hidden className={cn('inline-flex shrink-0', !color && 'opacity-40', className)}>
      <svg width={diameter} height={diameter}>
        <circle cx={middle} cy={middle} r={middle - 1} style={{ fill }} />
        {hasChildren && (
          <circle
            cx={middle}
            cy={middle}
            r={1}
            style={{ fill: `color-mix(in srgb, var(--background) 85%, ${fill})` }}
          />
        )}
      </svg>
    </span>
  );
}

export function LabelValueTypeIcon({
  valueType,
  size = 11,
  className,
}: {
  valueType?: LabelValueType;
  size?: number;
  className?: string;
}) {
  // A label without a value type has no sign, and nothing is drawn.
  const Sign = valueType && HINTS[valueType];
  return Sign ? <Sign size={size} className={cn('shrink-0 opacity-45', className)} /> : null;
}
