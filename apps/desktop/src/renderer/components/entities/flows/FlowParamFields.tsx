/*
 * Turns the parameters of a flow into a form and its texts back into typed values. Every field is
 * held as text, whatever its type: defaults are written out as text, typed text is laid over them,
 * and the result is coerced anew on each render. `useParamForm` owns that state, and its `values`,
 * `errors` and `onChange` are what `FlowParamFields` takes to draw the controls.
 */
import type { FlowParam } from '@velto/shared/flows/spec';
import { coerceToType } from '@velto/shared/flows/values';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { lazy, Suspense, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { FlowListItem } from '../../../atoms/entities/flows.ts';
import { Field } from '../../ui/field.tsx';
import { Input } from '../../ui/input.tsx';
import { Select } from '../../ui/select.tsx';
import { Textarea } from '../../ui/textarea.tsx';

/**
 * `lazy` wants a default export, so the named one is wrapped. The editor loads only once a `json`
 * parameter is drawn.
 */
const CodeEditor = lazy(async () => ({ default: (await import('@velto/ui/previews')).CodeEditor }));
/**
 * Shared by the editor and its placeholder, so the form does not jump when the editor arrives.
 */
const JSON_BOX =
  'border-line focus-within:border-accent has-aria-invalid:border-destructive h-28 rounded-md border bg-transparent [&_pre]:p-2.5 [&_textarea]:p-2.5';

type Texts = Record<string, string>;

/**
 * A default of 5 becomes `5` and a list becomes its JSON, while a string stays without quotes. A
 * parameter with no default gets no key at all, which `useParamForm` relies on to tell an
 * untouched field from an emptied one.
 */
export const initialParamValues = (params: FlowParam[]): Texts =>
  Object.fromEntries(
    params
      // Null is what "default:" with nothing after it gives.
      .filter((param) => param.default !== undefined && param.default !== null)
      .map(({ name, default: value }) => [name, typeof value === 'string' ? value : JSON.stringify(value)]),
  );

/**
 * With the runner's own coercion, so that no form accepts what the run refuses. A blank one takes its default there.
 */
export function coerceParams(params: FlowParam[], values: Texts) {
  const coerced: Record<string, unknown> = {};
  const errors: Texts = {};
  for (const { name, type, required, enum: choices } of params) {
    // Missing and empty texts both skip the coercion. The text `0` is not empty and goes through.
    const result = values[name] ? coerceToType(values[name], type, choices) : undefined;
    if (result?.ok) coerced[name] = result.value;
    else if (result) errors[name] = translateEngineText(result.error.words, result.error.said);
    else if (required) errors[name] = i18n.t('flows.run.paramRequired');
  }
  return { coerced, errors };
}

/** What was typed belongs to one flow; another one shows its own defaults. */
export function useParamForm(flow?: FlowListItem) {
  const [typed, setTyped] = useState<{ slug?: string; texts: Texts }>({ texts: {} });
  const params = flow?.params ?? [];
  // Texts typed for another flow are passed over here but stay in the state until something is
  // typed for this one.
  const texts = typed.slug === flow?.slug ? typed.texts : {};
  // An emptied field is held as `''`, which still covers the default, so the default does not
  // spring back while someone is editing.
  const values = { ...initialParamValues(params), ...texts };
  const { coerced, errors } = coerceParams(params, values);
  const onChange = (name: string, value: string) => setTyped({ slug: flow?.slug, texts: { ...texts, [name]: value } });
  // A form that has just opened blames nobody for what is still to be filled in.
  const shown = Object.fromEntries(Object.entries(errors).filter(([name]) => values[name] !== undefined));
  // `isReady` counts the hidden errors too. A required parameter without a default starts with no
  // message and `isReady` false; typing and then clearing it sets `''`, and the message appears.
  return { params, values, coerced, errors: shown, onChange, isReady: Object.keys(errors).length === 0 };
}

interface ControlProps {
  param: FlowParam;
  value: string;
  onChange: (value: string) => void;
}

/**
 * The rest holds the value along with whatever `Field` hands to its child function, and goes on to
 * the control unchanged.
 */
function Control({ param: { type, enum: choices = [] }, onChange, ...control }: ControlProps) {
  const { t } = useTranslation();
  if (type === 'boolean' || type === 'enum') {
    // Booleans are chosen as the words `true` and `false`, since the form holds only text. The
    // blank item put before these lets a choice be taken back.
    const items = (type === 'enum' ? choices : ['true', 'false']).map((value) => ({ value, label: value }));
    return (
      <Select {...control} items={[{ value: '', label: t('common.select') }, ...items]} onValueChange={onChange} />
    );
  }
  const edit = (event: { target: { value: string } }) => onChange(event.target.value);
  if (type === 'text') return <Textarea {...control} rows={3} onChange={edit} />;
  if (type === 'json')
    return (
      <Suspense fallback={<div className={JSON_BOX} />}>
        <CodeEditor {...control} language="json" className={JSON_BOX} onChange={onChange} />
      </Suspense>
    );
  // A number stays a plain text field with a decimal keypad, so what was typed reaches the
  // coercion as it is.
  return <Input {...control} inputMode={type === 'number' ? 'decimal' : undefined} onChange={edit} />;
}

export interface FlowParamFieldsProps {
  params: FlowParam[];
  values: Texts;
  errors: Texts;
  onChange: (name: string, value: string) => void;
}

export function FlowParamFields({ params, values, errors, onChange }: FlowParamFieldsProps) {
  const { t } = useTranslation();
  return params.map((param) => {
    const { name, required, description } = param;
    const label = (
      <span className="flex flex-wrap items-baseline gap-x-2 font-normal">
        <code className="font-medium">{name}</code>
        {required && <span className="text-info-ink text-sm">{t('flows.required')}</span>}
        <span className="text-muted text-sm">{description}</span>
      </span>
    );
    // The name is the key here and in `values` and `errors`, so it must be unique within a flow.
    // The `?? ''` keeps a field without a text controlled.
    return (
      <Field key={name} label={label} error={errors[name]}>
        {(control) => (
          <Control {...control} param={param} value={values[name] ?? ''} onChange={(value) => onChange(name, value)} />
        )}
      </Field>
    );
  });
}
