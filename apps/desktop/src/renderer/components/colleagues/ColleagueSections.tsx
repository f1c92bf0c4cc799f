/*
 * The parts of a colleague's page that can be edited: what it may use, its instructions and its
 * steps. Each part draws from the colleague in its props and reports a change by giving save a
 * function that returns only the changed fields. Lists are worked out inside that function from
 * the colleague it receives, not from the one that was drawn. Text fields go through
 * useSavedField, while the pickers save on each click.
 */
import type { Colleague } from '@velto/shared/colleagues/types';
import { cn } from '@velto/ui';
import { useAtomValue } from 'jotai';
import { GraduationCap, Plug, Workflow, Zap, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { automationsAtom } from '../../atoms/entities/automations.ts';
import { flowsAtom } from '../../atoms/entities/flows.ts';
import { skillsAtom, sourcesAtom } from '../../atoms/entities/workspace-entities.ts';
import { toggled } from '../../lib/toggled.ts';
import { useSavedField } from '../info/use-saved-field.ts';
import { failWith } from '../ui/show-failure.ts';
import { Textarea } from '../ui/textarea.tsx';
import type { SaveColleague } from './use-colleague-saving.ts';

interface SectionProps {
  colleague: Colleague;
  save: SaveColleague;
}

/**
 * Each field is both a key of the colleague and a key of the choices in Pickers, so a new row
 * needs an entry there too. The const assertion keeps the names literal, which lets both lookups
 * be typed.
 */
const PICKERS = [
  { field: 'sources', Icon: Plug, titleKey: 'colleagues.reaches', emptyKey: 'colleagues.noSources' },
  { field: 'skills', Icon: GraduationCap, titleKey: 'colleagues.knows', emptyKey: 'colleagues.noSkills' },
  { field: 'flows', Icon: Workflow, titleKey: 'colleagues.runs', emptyKey: 'colleagues.noFlows' },
  { field: 'automations', Icon: Zap, titleKey: 'colleagues.watches', emptyKey: 'colleagues.noAutomations' },
] as const;

/**
 * The title is both the visible heading and the name that the region has for screen readers.
 */
function Section({ title, Icon, children }: { title: string; Icon?: LucideIcon; children: ReactNode }) {
  return (
    <section aria-label={title} className="flex flex-col gap-2">
      <h2 className="text-muted flex items-center gap-1.5 text-xs font-medium tracking-wide uppercase">
        {Icon && <Icon className="size-3.5" />}
        {title}
      </h2>
      {children}
    </section>
  );
}

/** All that the workspace has stands there at once, so choosing and unchoosing are one click in one place. */
export function Pickers({ colleague, save }: SectionProps) {
  const { t } = useTranslation();
  // Four kinds of entity are brought to one shape. Automations have no slug here, so their id
  // takes its place, and that is what the colleague's list holds. The atoms are read by hooks, so
  // all four have to be read on every render.
  const choices = {
    sources: useAtomValue(sourcesAtom).map(({ config }) => ({ slug: config.slug, label: config.name })),
    skills: useAtomValue(skillsAtom).map(({ slug, metadata }) => ({ slug, label: metadata.name })),
    flows: useAtomValue(flowsAtom).map(({ slug, title }) => ({ slug, label: title })),
    automations: useAtomValue(automationsAtom).map(({ id, name }) => ({ slug: id, label: name })),
  };
  // The list is taken from the colleague that save passes in, so a second click doesn't start from
  // the list of an older render. A field that isn't set counts as an empty list.
  const toggle = (field: keyof typeof choices, slug: string) =>
    void save((current) => ({ [field]: toggled(current[field] ?? [], slug) })).catch(
      failWith(t('colleagues.saveFailed')),
    );
  return PICKERS.map(({ field, Icon, titleKey, emptyKey }) => (
    <Section key={field} title={t(titleKey)} Icon={Icon}>
      <div className="flex flex-wrap gap-1.5">
        {choices[field].length === 0 && <p className="text-faint">{t(emptyKey)}</p>}
        {choices[field].map(({ slug, label }) => (
          <button
            key={slug}
            type="button"
            aria-pressed={colleague[field]?.includes(slug) ?? false}
            className={cn(
              'text-muted ring-line-strong hover:bg-fill-1 h-7 max-w-full truncate rounded-full px-3 ring-1 ring-inset',
              'aria-pressed:bg-accent/12 aria-pressed:text-accent-ink aria-pressed:ring-accent/40',
            )}
            onClick={() => toggle(field, slug)}
          >
            {label || slug}
          </button>
        ))}
      </div>
    </Section>
  ));
}

export function Instructions({ colleague, save }: SectionProps) {
  const { t } = useTranslation();
  // Space around the text is cut off when it is saved, and a cleared field is saved as empty text,
  // not left out.
  const field = useSavedField(colleague.instructions ?? '', (text) => save(() => ({ instructions: text.trim() })));
  const title = t('colleagues.instructions');
  return (
    <Section title={title}>
      <Textarea
        {...field}
        aria-label={title}
        className="min-h-24"
        placeholder={t('colleagues.instructionsPlaceholder')}
      />
    </Section>
  );
}

function Step({
  blockId,
  prompt,
  place,
  save,
}: {
  blockId: string;
  prompt: string;
  /**
   * Counts from zero, as the index in the list does; the number shown beside the field is one
   * higher.
   */
  place: number;
  save: SaveColleague;
}) {
  // Steps that were written into the file have no block, so that alone would take each for all the others.
  const isThis = (step: { blockId: string }, at: number) => at === place && step.blockId === blockId;
  // The whole list is returned with one entry replaced. If the step at this place has another
  // block by then, nothing matches and the new text is put nowhere, so it can't overwrite a
  // different step.
  const field = useSavedField(prompt, (text) =>
    save(({ steps = [] }) => ({
      steps: steps.map((step, at) => (isThis(step, at) ? { blockId, prompt: text.trim() } : step)),
    })),
  );
  return (
    <li>
      <label className="flex gap-3">
        <span className="text-faint tabular w-4 pt-[7px] text-right">{place + 1}</span>
        <Textarea {...field} className="max-h-36 min-h-14" />
      </label>
    </li>
  );
}

/**
 * The index is part of each key because block ids may repeat. With the block in it as well, a
 * different block at the same index gets a fresh field and not the text state of the one before.
 */
export function Steps({ colleague: { steps = [] }, save }: SectionProps) {
  const { t } = useTranslation();
  // Has to stay below the hook, since a list that becomes empty would otherwise change the number
  // of hooks between renders.
  if (steps.length === 0) return null;
  return (
    <Section title={t('colleagues.howItWorks')}>
      <ol className="flex flex-col gap-2">
        {steps.map((step, index) => (
          <Step key={`${index} ${step.blockId}`} {...step} place={index} save={save} />
        ))}
      </ol>
    </Section>
  );
}
