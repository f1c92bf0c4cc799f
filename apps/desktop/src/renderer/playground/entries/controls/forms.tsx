/*
 * Lists chips, a form field, a form dialog and a sheet with sample contents. The field's texts and
 * input are shared by the field and the dialog, and the chips appear both alone and inside the
 * sheet.
 */
import { useState } from 'react';
import { AirSheet } from '../../../components/ui/air-sheet.tsx';
import { FilterChip } from '../../../components/ui/display/filter-chip.tsx';
import { Field } from '../../../components/ui/field.tsx';
import { FormDialog } from '../../../components/ui/form-dialog.tsx';
import { Input } from '../../../components/ui/input.tsx';
import { entry } from '../../registry/entry.ts';
import { Column, Row } from '../frames.tsx';

const FILTERS = ['All', 'Images', 'Documents'];
const nameField = { label: 'Name', help: 'Shown in the sidebar.' };
/**
 * A function and not an element, because the field calls it with the props that tie the input to
 * its label and messages. They are spread last, so they win over the default value if both set it.
 */
const nameInput = (control: object) => <Input defaultValue="Weekly report" {...control} />;

function Chips() {
  // Holds one label, so exactly one chip is active at a time, at first All. Clicking the active
  // chip sets the same value and changes nothing.
  const [chosen, choose] = useState(FILTERS[0]);
  return (
    <Row>
      {FILTERS.map((filter) => (
        <FilterChip key={filter} active={filter === chosen} onClick={() => choose(filter)}>
          {filter}
        </FilterChip>
      ))}
    </Row>
  );
}

/**
 * The sheet's onClose returns the prop to change, whereas the dialog's events are merely logged.
 */
export const entries = [
  entry(Chips, { id: 'filter-chips', name: 'Filter chips', category: 'Controls', description: 'Narrow a list.' }),
  entry(Field, {
    id: 'form-field',
    name: 'Form field',
    category: 'Controls',
    description: 'A control with its label, and its help or what is wrong.',
    wrapper: Column,
    sample: { ...nameField, children: nameInput },
    variants: { Error: { error: 'This name is taken.' } },
  }),
  entry(FormDialog, {
    id: 'form-dialog',
    name: 'Form dialog',
    category: 'Dialogs and Menus',
    description: 'Fields between a title and the buttons.',
    controls: { canSubmit: true },
    sample: {
      title: 'New project',
      description: 'Keeps chats and their files together.',
      submitLabel: 'Create',
      children: <Field {...nameField}>{nameInput}</Field>,
    },
    events: { onSubmit: 'log', onClose: 'log' },
    variants: { Incomplete: { canSubmit: false } },
  }),
  entry(AirSheet, {
    id: 'sheet',
    name: 'Sheet',
    category: 'Dialogs and Menus',
    description: 'A large card over the whole window.',
    controls: { open: true, subtitle: 'Of this workspace' },
    sample: { title: 'Files', children: <Chips /> },
    events: { onClose: () => ({ open: false }) },
  }),
];
