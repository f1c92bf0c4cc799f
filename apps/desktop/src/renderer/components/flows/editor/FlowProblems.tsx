/*
 * Lists the errors and then the warnings of a flow's validation, each with its translated text and
 * the place it concerns. With a parsed spec the path is printed as it came; without one, a path
 * into steps, params or outputs becomes a counted label first.
 */
import type { FlowValidation } from '@velto/shared/flows/validation';
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { CircleAlert, TriangleAlert } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Info_Section } from '../../info/Info_Section.tsx';

const PLACE_KEYS = {
  steps: 'flows.editor.defaultStepTitle',
  params: 'flows.editor.issueInParam',
  outputs: 'flows.editor.issueInOutput',
};

function describeIssuePath(path: string): string {
  // Only digits count as a position: "steps.0.prompt" gives "steps" and "0", while
  // "steps.one.prompt" matches nothing and leaves both names undefined.
  const [, list, position] = /^(steps|params|outputs)\.(\d+)(?:\.|$)/.exec(path) ?? [];
  // Positions start at 0 and labels at 1, so "params.2.name" is labelled with index 3.
  if (list) return i18n.t(PLACE_KEYS[list as keyof typeof PLACE_KEYS], { index: Number(position) + 1 });
  return ['title', 'description', 'goal'].includes(path) ? i18n.t('automations.flowAutomationFlow') : path;
}

export function FlowProblems({ spec, errors, warnings }: FlowValidation) {
  const { t } = useTranslation();
  if (errors.length + warnings.length === 0) return null;
  return (
    <Info_Section title={t('flows.editor.sectionProblems')}>
      {[...errors, ...warnings].map(({ path, message, said, severity }, index) => (
        <div key={index} className="flex gap-2.5 px-4 py-2.5 [&>svg]:mt-[3px] [&>svg]:size-3.5 [&>svg]:shrink-0">
          {severity === 'error' ? (
            <CircleAlert className="text-destructive-ink" />
          ) : (
            <TriangleAlert className="text-info-ink" />
          )}
          <div className="min-w-0 wrap-anywhere">
            <p>{translateEngineText(message, said)}</p>
            {/* In a sound structure, steps are named by their ids, and "Крок 1" has the id "1". */}
            <p className="text-muted text-sm">{spec ? path : describeIssuePath(path)}</p>
          </div>
        </div>
      ))}
    </Info_Section>
  );
}
