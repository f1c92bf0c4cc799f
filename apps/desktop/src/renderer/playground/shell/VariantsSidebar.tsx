import { useId } from 'react';
import { Input, Label } from '../../components/ui/input.tsx';
import { Select } from '../../components/ui/select.tsx';
import { Switch } from '../../components/ui/switch.tsx';
import { Textarea } from '../../components/ui/textarea.tsx';
import { startingProps } from '../registry/entry.ts';
import type { ComponentEntry, PropDefinition } from '../registry/types.ts';
import type { StageRequest } from '../stage/stage-address.ts';

interface PropControlProps {
  definition: PropDefinition;
  value: unknown;
  onChange: (value: unknown) => void;
}

function Editor({ id, definition: { control }, value, onChange }: PropControlProps & { id: string }) {
  const text = String(value ?? '');
  switch (control.type) {
    case 'boolean':
      return <Switch id={id} checked={Boolean(value)} onCheckedChange={(checked) => onChange(checked)} />;
    case 'string':
      return <Input id={id} value={text} onChange={({ target }) => onChange(target.value)} />;
    case 'textarea':
      return (
        <Textarea
          id={id}
          className="max-h-64 font-mono text-sm"
          value={text}
          onChange={({ target }) => onChange(target.value)}
        />
      );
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
      const items = control.options.map((option) => ({ value: String(option), label: String(option) }));
      const choose = (chosen: string) => onChange(control.options.find((option) => String(option) === chosen));
      return <Select id={id} items={items} value={text} onValueChange={choose} />;
    }
  }
}

function PropControl(props: PropControlProps) {
  const id = useId();
  return (
    <div className="flex flex-wrap items-center justify-between gap-1 px-2 py-1.5">
      <Label htmlFor={id}>{props.definition.name}</Label>
      <Editor id={id} {...props} />
    </div>
  );
}

interface VariantsSidebarProps {
  entry: ComponentEntry;
  request: StageRequest;
  onChange: (request: StageRequest) => void;
}

const HEADING = 'text-faint px-2 py-1 text-xs font-medium not-first:mt-3';

export function VariantsSidebar({ entry, request, onChange }: VariantsSidebarProps) {
  const { id, variant, edits, run = 0 } = request;
  const values = { ...startingProps(entry, variant), ...edits };
  const isBare = entry.props.length + entry.variants.length === 0;
  return (
    <aside className="border-line w-64 shrink-0 overflow-y-auto border-l p-2">
      <h2 className={HEADING}>Variants</h2>
      {[undefined, ...entry.variants.map(({ name }) => name)].map((name) => (
        <button
          key={name ?? ''}
          aria-pressed={name === variant && !edits}
          className="hover:bg-fill-1 aria-pressed:bg-fill-3 block h-7 w-full truncate rounded-sm px-2 text-left"
          onClick={() => onChange({ id, variant: name, run: run + 1 })}
        >
          {name ?? 'Default'}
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
