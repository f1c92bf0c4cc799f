/*
 * Registers a playground entry with a label badge row above a mock message field. The entry's
 * controls decide which labels it starts with; from then on the list lives in the field's state,
 * which the badge row changes and the count below reads.
 */
import { useState } from 'react';
import { LabelBadgeRow } from '../../../components/entities/labels/LabelBadges.tsx';
import { entry } from '../../registry/entry.ts';
import { firstOf } from '../../samples/composer.ts';
import { SAMPLE_LABELS, withSampleValue } from '../../samples/labels.ts';

function LabelledInput({ initial }: { initial: string[] }) {
  // `initial` counts at mount only; a later value has no effect on a field that is already there.
  const [applied, setApplied] = useState(initial);
  return (
    <div className="border-line-strong bg-fill-1 w-125 max-w-full rounded-[12px] border">
      <div className="px-3 pt-3 empty:hidden">
        <LabelBadgeRow labels={SAMPLE_LABELS} sessionLabels={applied} onLabelsChange={setApplied} />
      </div>
      <p className="text-faint min-h-20 p-3">Message...</p>
      <p className="border-line text-muted border-t px-3 py-2 text-sm">
        {applied.length} {applied.length === 1 ? 'label' : 'labels'} applied
      </p>
    </div>
  );
}

/**
 * The key joins both controls, for example `true 4`. Moving to `true 5` mounts a new field with a
 * new starting list and drops what was changed by hand; without the key the old list would stay.
 */
function LabelBadgeRowPlayground({ showValues, labelCount }: { showValues: boolean; labelCount: number }) {
  const initial = firstOf(SAMPLE_LABELS, labelCount).map((label) => (showValues ? withSampleValue(label) : label.id));
  return <LabelledInput key={`${showValues} ${labelCount}`} initial={initial} />;
}

/**
 * `Mixed labels with values` is empty because the controls already start with values shown and
 * four labels.
 */
export const entries = [
  entry(LabelBadgeRowPlayground, {
    id: 'label-badge-row-standalone',
    name: 'LabelBadgeRow (Standalone)',
    category: 'Chat Inputs',
    description:
      'Standalone label badge row primitive. Note: this is not the stacked ActiveOptionBadges label rendering used by ChatInputZone.',
    controls: { showValues: true, labelCount: { value: 4, min: 1, max: 6, step: 1 } },
    variants: {
      'Single boolean label': { showValues: false, labelCount: 1 },
      'Mixed labels with values': {},
      'Many labels (wrap)': { labelCount: 6 },
      'All boolean': { showValues: false },
    },
    notes: {
      showValues: 'Whether valued labels show their typed values',
      labelCount: 'Number of labels to display (1-6)',
      'Single boolean label': 'One label without a value',
      'Mixed labels with values': 'Multiple labels — some boolean, some with number/date/string values',
      'Many labels (wrap)': 'Six labels to demonstrate flex-wrap behavior',
      'All boolean': 'Multiple labels without values',
    },
  }),
];
