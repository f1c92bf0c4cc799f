/*
 * Offers the variants of an entry and a control for each of its declared properties. Nothing is
 * stored here: each choice goes out through `onChange` as a new request, and the values shown are
 * computed from the request that comes back. A variant starts the entry afresh, while an edit is
 * added to those already made. `PropControl` adds the label and description, and `Editor` picks
 * the input that suits the property.
 */
import { useId } from 'react';
import { Input, Label } from '../../components/ui/input.tsx';
import { Select } from '../../components/ui/select.tsx';
import { Switch } from '../../components/ui/switch.tsx';
import { Textarea } from '../../components/ui/textarea.tsx';
import { startingProps } from '../registry/entry.ts';
import type { ComponentEntry, PropDefinition } from '../registry/types.ts';
import type { StageRequest } from '../stage/stage-address.ts';

/**
 * The value is `unknown` because its type depends on the control; `Editor` converts it for
 * display.
 */
interface PropControlProps {
  definition: PropDefinition;
  value: unknown;
  onChange: (value: unknown) => void;
}

/**
 * Every branch is controlled: it shows the value passed in and reports a change without keeping
 * it.
 */
function Editor({ id, definition: { control }, value, onChange }: PropControlProps & { id: string }) {
  // Null and undefined become an empty text, so a property without a value does not read as
  // 'undefined'.
  const text = String(value ?? '');
  switch (control.type) {
    case 'boolean':
      return <Switch id={id} checked={Boolean(value)} onCheckedChange={(checked) => onChange(checked)} />;
    case 'string':
      return (
        <Input
          id={id}
          placeholder={control.placeholder}
          value={text}
          onChange={({ target }) => onChange(target.value)}
        />
      );
    case 'textarea':
      return (
        <Textarea
          id={id}
          placeholder={control.placeholder}
          rows={control.rows ?? 3}
          className="field-sizing-fixed resize-y font-mono text-sm"
          value={text}
          onChange={({ target }) => onChange(target.value)}
        />
      );
    // The spread passes on the control's own settings, including `type`. The value is converted
    // both ways, so the component receives a number and not the input's text; a missing value
    // shows as 0.
    case 'number':
      return (
        <Input
          id={id}
          {...control}
          className="w-24"
          value={Number(value ?? 0)}
          onChange={({ target }) => onChange(Number(target.value))}
        />
      );
    case 'select': {
      // By position, since a value may be empty or no text.
      const items = control.options.map(({ label }, index) => ({ value: String(index), label }));
      // With the values 'sm', 'md' and 'lg', a current 'lg' gives '2', and choosing '1' reports
      // 'md'. A value that matches no option gives '-1', which is no item's position. The
      // comparison is by identity, so an option that holds an object matches that same object
      // only.
      const chosen = String(control.options.findIndex((option) => option.value === value));
      const choose = (index: string) => onChange(control.options[Number(index)]?.value);
      return <Select id={id} items={items} value={chosen} onValueChange={choose} />;
    }
  }
}

/**
 * The generated id ties the label to its control, so that a click on the name reaches the input.
 */
function PropControl(props: PropControlProps) {
  const id = useId();
  return (
    <div className="flex flex-wrap items-center justify-between gap-1 px-2 py-1.5">
      <Label htmlFor={id}>{props.definition.name}</Label>
      <Editor id={id} {...props} />
      {props.definition.description && <p className="text-faint w-full text-xs">{props.definition.description}</p>}
    </div>
  );
}

/**
 * `onChange` takes a whole request, never a part of one.
 */
interface VariantsSidebarProps {
  entry: ComponentEntry;
  request: StageRequest;
  onChange: (request: StageRequest) => void;
}

const HEADING = 'text-faint px-2 py-1 text-xs font-medium not-first:mt-3';

export function VariantsSidebar({ entry, request, onChange }: VariantsSidebarProps) {
  const { id, variant, edits, run = 0 } = request;
  // Edits lie over the variant's starting values. What the component itself changes inside the
  // stage does not appear here, as the request does not carry it.
  const values = { ...startingProps(entry, variant), ...edits };
  const hasOwnDefault = entry.variants.some(({ name }) => name === 'Default');
  // An entry without a variant called 'Default' gets an empty choice in front. Having no name, it
  // requests the plain starting properties and is labelled 'Default' below.
  const choices: { name?: string; description?: string }[] = hasOwnDefault ? entry.variants : [{}, ...entry.variants];
  const isBare = entry.props.length + entry.variants.length === 0;
  // A variant counts as pressed only while there are no edits. Clicking one leaves the edits out
  // and raises `run`, say from 0 to 1, so even the same variant yields a different request. An
  // edit keeps `variant` and `run` and replaces just its own property.
  return (
    <aside className="border-line shrink-0 overflow-y-auto p-2 max-lg:h-2/5 max-lg:border-t lg:w-64 lg:border-l">
      {entry.variants.length > 0 && <h2 className={HEADING}>Variants</h2>}
      {entry.variants.length > 0 &&
        choices.map(({ name, description }) => (
          <button
            key={name ?? ''}
            aria-pressed={name === variant && !edits}
            className="hover:bg-fill-1 aria-pressed:bg-fill-3 block w-full rounded-sm px-2 py-1 text-left"
            onClick={() => onChange({ id, variant: name, run: run + 1 })}
          >
            {name ?? 'Default'}
            {description && <span className="text-faint line-clamp-2 text-xs">{description}</span>}
          </button>
        ))}
      {entry.props.length > 0 && <h2 className={HEADING}>Props</h2>}
      {entry.props.map((definition) => (
        <PropControl
          key={definition.name}
          definition={definition}
          value={values[definition.name]}
          onChange={(value) => onChange({ ...request, edits: { ...edits, [definition.name]: value } })}
        />
      ))}
      {isBare && <p className="text-faint p-2">No variants or props defined.</p>}
    </aside>
  );
}
