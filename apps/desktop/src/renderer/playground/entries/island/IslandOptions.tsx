/*
 * Renders the control panel beside the island demo. It keeps no state of its own: every value
 * arrives as a prop, and every change goes out through a callback or the shared `navigation`
 * object, so the panel and the island stay in step. Two constant tables drive the view buttons and
 * the sliders, and adding a row to one adds a control.
 */
import { cn } from '@velto/ui';
import type { IslandActiveViewSize, IslandNavigation, IslandSourceOffset } from '@velto/ui/island';
import { GripHorizontal, RefreshCw, Trash2 } from 'lucide-react';
import { Button } from '../../../components/ui/button.tsx';

export type IslandViewId = 'compact' | 'confirm-follow-up' | 'confirm-ask-inline';

interface IslandOptionsProps {
  navigation: IslandNavigation<IslandViewId>;
  /**
   * Undefined while no size is known, which the panel shows as 'measuring...'.
   */
  activeViewSize?: IslandActiveViewSize;
  useMorph: boolean;
  onToggleMorph: () => void;
  offset: IslandSourceOffset;
  onOffsetChange: (offset: IslandSourceOffset) => void;
  isIslandMounted: boolean;
  onClearIsland: () => void;
}

/**
 * `as const` keeps the ids as literal types, so `navigation.replace` accepts them as
 * `IslandViewId`. The grid has two columns and the last button spans both, which fills the second
 * row only while the number of views is odd.
 */
const VIEWS = [
  ['compact', 'Compact'],
  ['confirm-follow-up', 'Follow up'],
  ['confirm-ask-inline', 'Ask inline'],
] as const;

/**
 * `name` must be a key of the offset, since the slider both reads and writes through it.
 * `decimals` sets the printed precision and the step alike: 0 gives a step of 1, and 2 gives 1 /
 * 10 ** 2 = 0.01. Start scale thus runs 0.06, 0.07 and so on up to 1, and 0.25 prints as '0.25x'.
 */
const SLIDERS = [
  { name: 'angleDeg', label: 'Angle', unit: '°', decimals: 0, min: 0, max: 360 },
  { name: 'distancePx', label: 'Distance', unit: ' px', decimals: 0, min: 0, max: 240 },
  { name: 'startScale', label: 'Start scale', unit: 'x', decimals: 2, min: 0.06, max: 1 },
] as const;

/**
 * The pressed look hangs on the `aria-pressed` attribute itself, so what is seen and what
 * assistive technology reads come from one value.
 */
const CHOICE = 'aria-pressed:bg-accent/12 aria-pressed:text-accent-ink';

/**
 * Each change sends a whole new offset with one field replaced, so the other two keep their
 * values. `valueAsNumber` keeps the field numeric; `target.value` would put a string there, and
 * `toFixed` would fail on the next render.
 */
const Sliders = ({ offset, onOffsetChange }: IslandOptionsProps) => (
  <div className="bg-fill-1 flex flex-col gap-2 rounded-md p-2.5 text-sm">
    {SLIDERS.map(({ name, label, unit, decimals, min, max }) => (
      <label key={name} className="flex flex-wrap justify-between gap-1">
        {label}
        <span className="text-muted tabular">{offset[name].toFixed(decimals) + unit}</span>
        <input
          type="range"
          className="accent-accent w-full"
          {...{ min, max, step: 1 / 10 ** decimals }}
          value={offset[name]}
          onChange={({ target }) => onOffsetChange({ ...offset, [name]: target.valueAsNumber })}
        />
      </label>
    ))}
  </div>
);

/**
 * The view buttons call `replace`, while the toolbar inside the island calls `push`; the stack
 * printed at the bottom shows the effect of each. Clearing is disabled once the island is
 * unmounted.
 */
export function IslandOptions(props: IslandOptionsProps) {
  const { navigation, activeViewSize: size, useMorph } = props;
  return (
    <aside className="bg-paper/80 ring-line flex w-70 shrink-0 flex-col gap-2.5 rounded-xl p-3 shadow-sm ring-1 backdrop-blur-md">
      <div className="flex items-center justify-between">
        <GripHorizontal className="text-ghost size-4" />
        <Button variant="ghost" size="sm" className="group" onClick={() => navigation.reset('compact')}>
          <RefreshCw className="transition-transform duration-300 group-hover:rotate-90" />
          Reset
        </Button>
      </div>
      <div className="grid grid-cols-2 gap-1.5">
        {VIEWS.map(([view, label]) => (
          <Button
            key={view}
            variant="outline"
            size="sm"
            aria-pressed={view === navigation.current}
            className={cn(CHOICE, 'last:col-span-2')}
            onClick={() => navigation.replace(view)}
          >
            {label}
          </Button>
        ))}
      </div>
      <Button
        variant="outline"
        size="sm"
        aria-pressed={useMorph}
        className={cn(CHOICE, 'h-auto py-1.5 whitespace-normal')}
        onClick={props.onToggleMorph}
      >
        Morph from target (separate source offset): {useMorph ? 'On' : 'Off'}
      </Button>
      <Sliders {...props} />
      <Button
        variant="outline"
        size="sm"
        className="disabled:pointer-events-auto disabled:cursor-not-allowed"
        disabled={!props.isIslandMounted}
        onClick={props.onClearIsland}
      >
        <Trash2 />
        Clear island
      </Button>
      <p className="text-muted text-sm">Backstack: {navigation.stack.join(' → ')}</p>
      <p className="text-muted text-sm">
        Active view size: {size ? `${size.width}px × ${size.height}px` : 'measuring...'}
      </p>
    </aside>
  );
}
