/*
 * Shows the controls with which a user picks a mode, sources, a model, a colour or a date, and a
 * grid of provider marks. Most of them are controlled: a change handler returns the new value
 * under the prop's name, in place of keeping state here. The calendars are the exception and hold
 * their own state in a local component. The model groups are built once, when the module loads.
 */
import { useState } from 'react';
import type { DateRange } from 'react-day-picker';
import { ProviderIcon } from '../../../components/ui/display/provider-icon.tsx';
import { Calendar } from '../../../components/ui/pickers/calendar.tsx';
import { ColorPicker } from '../../../components/ui/pickers/color-picker.tsx';
import { FilterableSelectPopover } from '../../../components/ui/pickers/filterable-select-popover.tsx';
import { InlineColorPickerRow } from '../../../components/ui/pickers/inline-color-picker-row.tsx';
import { ModelSelect } from '../../../components/ui/pickers/model-select.tsx';
import { SelectButton } from '../../../components/ui/pickers/select-button.tsx';
import { Select } from '../../../components/ui/select.tsx';
import { buildModelCatalog } from '../../../lib/providers/model-catalog.ts';
import { providerIcons } from '../../../lib/providers/provider-icons.ts';
import { entry } from '../../registry/entry.ts';
import { SAMPLE_CONNECTION } from '../../samples/workspace.ts';
import { Column } from '../frames.tsx';

const category = 'Pickers';
const presets = ['#6366f1', '#10b981', '#f59e0b', '#ef4444', '#ec4899', '#14b8a6', '#a855f7', '#64748b'];
/**
 * Options of one group stand next to each other. The list mixes entries with and without a
 * description and ends with a disabled one, so that each form of a row can be seen. The sample
 * below selects “ask” by its value, not by its label.
 */
const MODES = [
  { value: 'safe', label: 'Explore', description: 'Reads, and changes nothing', group: 'Careful' },
  { value: 'ask', label: 'Ask to Edit', description: 'Asks before each change', group: 'Careful' },
  { value: 'allow-all', label: 'Execute', group: 'Unattended' },
  { value: 'later', label: 'Not available', disabled: true, group: 'Unattended' },
];
/**
 * The first connection is a copy of the sample, with its own slug, name, provider and models. The
 * spread must come first, or the sample's fields would overwrite these. The distinct slug lets a
 * choice say which connection it belongs to.
 */
const { groups } = buildModelCatalog([
  {
    ...SAMPLE_CONNECTION,
    slug: 'work',
    name: 'Work',
    providerType: 'pi',
    piAuthProvider: 'openai',
    models: ['gpt-5.2'],
  },
  SAMPLE_CONNECTION,
]);

function Calendars() {
  // Months count from 0 in a Date, so 2 is March and this is 12 March 2026.
  const [day, setDay] = useState<Date | undefined>(new Date(2026, 2, 12));
  // Takes the day only as its first value, from 12 to 17 March; choosing another day later does
  // not move the range. Both states may become undefined when a selection is cleared, hence the
  // optional access to the start below.
  const [range, setRange] = useState<DateRange | undefined>({ from: day, to: new Date(2026, 2, 17) });
  return (
    <div className="flex flex-wrap gap-10">
      <Calendar mode="single" defaultMonth={day} selected={day} onSelect={setDay} />
      <Calendar mode="range" captionLayout="dropdown" defaultMonth={range?.from} selected={range} onSelect={setRange} />
    </div>
  );
}

/**
 * Spreads the icons into an array of name and source pairs to map over them, so a provider added
 * to that collection appears here by itself.
 */
const ProviderMarks = () => (
  <div className="grid grid-cols-4 gap-5">
    {[...providerIcons].map(([name, src]) => (
      <span key={name} className="flex items-center gap-2">
        <ProviderIcon src={src} className="size-5" />
        {name}
      </span>
    ))}
  </div>
);

/**
 * The values of the sources are their labels in lower case, so the chosen “linear” matches Linear.
 * The model's handler returns the connection along with the model, since a model's name alone need
 * not tell which connection serves it. Clearing a colour gives an empty string, the same value
 * that the variants without a colour start from.
 */
export const entries = [
  entry(Select<string>, {
    id: 'select',
    name: 'Select',
    category,
    description: 'One of a few options.',
    wrapper: Column,
    controls: { disabled: false, placeholder: 'Choose a mode' },
    sample: { items: MODES, value: 'ask', 'aria-label': 'Mode' },
    events: { onValueChange: (_, value) => ({ value }) },
    variants: { Empty: { value: null }, Disabled: { disabled: true } },
  }),
  entry(FilterableSelectPopover, {
    id: 'filterable-select',
    name: 'Filterable select',
    category,
    description: 'Any number out of a long list.',
    sample: {
      placeholder: 'Search sources',
      value: ['linear'],
      items: ['GitHub', 'Linear', 'Local files', 'Notion'].map((label) => ({ label, value: label.toLowerCase() })),
      children: <SelectButton aria-label="Sources">Sources</SelectButton>,
    },
    events: { onValueChange: (_, value) => ({ value }) },
  }),
  entry(ModelSelect, {
    id: 'model-select',
    name: 'Model select',
    category,
    description: 'A model, with the connection that serves it.',
    controls: { size: { options: ['md', 'sm'] }, width: 168 },
    sample: { groups, value: 'gpt-5.2' },
    events: { onChange: (_, value, connectionSlug) => ({ value, connectionSlug }) },
    variants: { Small: { size: 'sm', width: 128 }, 'Unknown model': { value: 'retired-model' } },
  }),
  entry(ColorPicker, {
    id: 'color-picker',
    name: 'Color picker',
    category,
    description: 'Any colour, or one of the presets.',
    controls: { value: '#10B981' },
    sample: { presets },
    events: { onChange: (_, value) => ({ value }), onClear: () => ({ value: '' }) },
    variants: { 'No color': { value: '' } },
  }),
  entry(InlineColorPickerRow, {
    id: 'color-row',
    name: 'Color row',
    category,
    description: 'The same in one line.',
    controls: { value: '#f59e0b' },
    sample: { presets, clearLabel: 'Clear' },
    events: { onChange: (_, value) => ({ value }), onClear: () => ({ value: '' }) },
    variants: { 'No color': { value: '' } },
  }),
  entry(Calendars, {
    id: 'calendar',
    name: 'Calendar',
    category,
    description: 'A day, and a range with month and year selectors.',
  }),
  entry(ProviderMarks, {
    id: 'provider-icons',
    name: 'Provider marks',
    category: 'Icons',
    description: 'The marks of model providers.',
  }),
];
