/*
 * Lets the user add or edit a trigger in a form whose fields are plain text. On each render the
 * text is turned into a trigger, and that trigger is checked, so the problems shown and the value
 * saved come from the same object. The chosen transport decides which fields are visible and which
 * values survive the conversion. Saving is left to the parent, which also closes the dialog.
 */
import {
  MIN_POLL_INTERVAL_SECONDS,
  TRIGGER_ID_PATTERN,
  TRIGGER_TRANSPORTS,
  type TriggerAuth,
  type TriggerInput,
} from '@velto/shared/protocol/automations';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { SettingsSegmentedControl } from '../../settings/SettingsSegmentedControl.tsx';
import { Field } from '../../ui/field.tsx';
import { FormDialog } from '../../ui/form-dialog.tsx';
import { Input } from '../../ui/input.tsx';
import { failWith } from '../../ui/show-failure.ts';

/**
 * Fills the signature fields of a new trigger, so it is signed unless the user clears the header.
 */
const USUAL_SIGNATURE = { header: 'x-signature-256', prefix: 'sha256=' };

/** A new webhook is signed, since one on this machine is refused otherwise; so is one whose file has a slip there. */
const signatureOf = (trigger?: TriggerInput): Pick<TriggerAuth, 'header' | 'prefix'> | undefined =>
  !trigger || trigger.auth?.header === '' ? USUAL_SIGNATURE : trigger.auth;

/**
 * Missing values become empty strings, because the inputs are controlled and need text. The
 * interval is text too: 300 seconds becomes '300', and none becomes '60'. An existing trigger
 * without auth gets an empty header and so stays unsigned when saved.
 */
const toForm = (trigger?: TriggerInput) => ({
  transport: trigger?.transport ?? 'webhook',
  id: trigger?.id ?? '',
  name: trigger?.name ?? '',
  url: trigger?.url ?? '',
  interval: String(trigger?.intervalSeconds ?? 60),
  typeHeader: trigger?.typeHeader ?? '',
  typePath: trigger?.typePath ?? '',
  header: signatureOf(trigger)?.header ?? '',
  prefix: signatureOf(trigger)?.prefix ?? '',
});

type Form = ReturnType<typeof toForm>;
type TextField = Exclude<keyof Form, 'transport'>;

/**
 * The way back from text to a trigger. The enabled flag has no field here, so it is carried over
 * from the edited record; otherwise renaming a trigger that is switched off would turn it on.
 * Values that belong to another transport are dropped here and not when the user switches, so
 * going back to the first transport finds the typed text still there.
 */
function toTrigger(form: Form, editing?: TriggerInput): TriggerInput {
  const { transport } = form;
  // Blank input means not set: '  ' becomes undefined, and ' x-type ' becomes 'x-type'.
  const text = (name: TextField) => form[name].trim() || undefined;
  const header = text('header');
  // The header decides whether there is a signature. Clearing it removes auth altogether, even
  // with a prefix still filled in.
  const signature = header ? { kind: 'hmac-sha256' as const, header, prefix: text('prefix') } : undefined;
  return {
    id: form.id.trim(),
    name: text('name'),
    enabled: editing?.enabled ?? true,
    transport,
    url: transport === 'webhook' ? undefined : text('url'),
    intervalSeconds: transport === 'poll' ? Number(form.interval) : undefined,
    typeHeader: text('typeHeader'),
    typePath: text('typePath'),
    // What we fetch ourselves carries no signature, and would be refused for the lack of one.
    auth: transport === 'webhook' ? signature : undefined,
  };
}

/** Translation keys, by field. */
function findProblems({ id, transport, url = '', intervalSeconds }: TriggerInput, takenIds: readonly string[]) {
  const problems: Partial<Record<TextField, string>> = {};
  // The pattern is tested first, so an id has at most one problem, and a malformed one is not
  // reported as taken.
  if (!TRIGGER_ID_PATTERN.test(id)) problems.id = 'triggers.invalidId';
  else if (takenIds.includes(id)) problems.id = 'triggers.takenId';
  const schemes = transport === 'poll' ? /^https?:$/ : /^(?:http|ws)s?:$/;
  // URL.parse gives null for text that is no URL, and the empty protocol that follows matches
  // neither pattern. An empty address is therefore a problem too.
  if (transport !== 'webhook' && !schemes.test(URL.parse(url)?.protocol ?? '')) problems.url = 'triggers.invalidUrl';
  // Written as a negated comparison to catch NaN: 'abc' becomes NaN, NaN >= minimum is false, and
  // the problem is set. A plain < would let it through.
  if (transport === 'poll' && !(Number(intervalSeconds) >= MIN_POLL_INTERVAL_SECONDS))
    problems.interval = 'triggers.invalidInterval';
  return problems;
}

interface TriggerDialogProps {
  isRemote: boolean;
  editing?: TriggerInput;
  takenIds: readonly string[];
  onSave: (trigger: TriggerInput) => Promise<unknown>;
  onCancel: () => void;
}

export function TriggerDialog({ isRemote, editing, takenIds, onSave, onCancel }: TriggerDialogProps) {
  const { t } = useTranslation();
  // The form is filled once, when the dialog mounts. A later change of the editing prop does not
  // reach it, so the parent has to mount a new dialog for another trigger.
  const [form, setForm] = useState(() => toForm(editing));
  const trigger = toTrigger(form, editing);
  // An edited trigger is itself in the list of taken ids and would be refused as its own
  // duplicate, so the list is emptied. That holds because the id field is disabled while editing.
  const problems = findProblems(trigger, editing ? [] : takenIds);
  const isWebhook = form.transport === 'webhook';
  // Builds one labelled input bound to a key of the form. An error is shown once the field has
  // text, so a new dialog does not open full of complaints, though an empty required field still
  // keeps Save disabled.
  const field = (name: TextField, help?: string) => (
    <Field
      label={t(`triggers.field.${name}`)}
      help={help}
      error={form[name] && problems[name] ? t(problems[name]) : undefined}
    >
      {(control) => (
        <Input
          {...control}
          spellCheck={false}
          disabled={name === 'id' && Boolean(editing)}
          value={form[name]}
          onChange={(event) => setForm({ ...form, [name]: event.target.value })}
        />
      )}
    </Field>
  );
  // Save depends on the problems and not on the errors on screen. A rejected onSave is handed to
  // failWith with the translated save message.
  return (
    <FormDialog
      title={t(editing ? 'triggers.edit' : 'settings.triggers.add')}
      submitLabel={t('common.save')}
      canSubmit={Object.keys(problems).length === 0}
      onSubmit={() => onSave(trigger).catch(failWith(t('editor.saveFailed')))}
      onClose={onCancel}
    >
      <SettingsSegmentedControl
        className="self-start"
        ariaLabel={t('common.type')}
        value={form.transport}
        onValueChange={(transport) => setForm({ ...form, transport })}
        options={TRIGGER_TRANSPORTS.map((value) => ({ value, label: t(`settings.triggers.${value}`) }))}
      />
      <p className="text-muted">
        {t(`triggers.help.${form.transport}`)} {isRemote && t('triggers.onRemote')}
      </p>
      <div className="grid grid-cols-2 gap-3">
        {field('id')}
        {field('name')}
      </div>
      {!isWebhook && field('url')}
      {form.transport === 'poll' && field('interval')}
      {isWebhook && (
        <div className="grid grid-cols-2 gap-3">
          {field('header')}
          {field('prefix')}
        </div>
      )}
      {isWebhook && field('typeHeader')}
      {field('typePath', t('triggers.typeHelp'))}
    </FormDialog>
  );
}
