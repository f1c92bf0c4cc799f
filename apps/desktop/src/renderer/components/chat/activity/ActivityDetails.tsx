/*
 * Shows what one activity was given and, when it has content, what came back, as two titled
 * sections. Input picks a viewer from the shape of the tool input, whereas the output goes to a
 * code block whose language follows the input's file path, if it has one. An error on the activity
 * changes the title of the second section and sends its text through translation.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import {
  CodeBlock,
  ForeignBlock,
  getLanguageFromPath,
  Markdown,
  setbackOf,
  toVisiblePieces,
  type ActivityItem,
} from '@velto/ui';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="px-5 py-4">
      <h3 className="text-faint mb-2 text-sm font-medium">{title}</h3>
      {children}
    </section>
  );
}

/** The text that matters of a call: a command, a written document; anything else as it was sent. */
function Input({ toolName, toolInput = {} }: ActivityItem) {
  const { command, content, file_path: path } = toolInput;
  // Comes before the plain case below, which would take any string command: a single piece that
  // isn't plain text sends the whole command to ForeignBlock.
  if (typeof command === 'string' && toVisiblePieces(command).some(({ type }) => type !== 'text'))
    return <ForeignBlock isCode>{command}</ForeignBlock>;
  if (typeof command === 'string')
    return <CodeBlock code={command} language="bash" className="[&_pre]:whitespace-pre-wrap" />;
  if (toolName === 'Write' && typeof content === 'string') return <Markdown>{content}</Markdown>;
  // An input of { file_path: 'a.ts' } shows just a.ts; with a second key, such as a limit, the
  // count is 2 and the whole object appears as JSON.
  const isOnlyPath = typeof path === 'string' && Object.keys(toolInput).length === 1;
  if (isOnlyPath) return <CodeBlock code={path} />;
  return <CodeBlock code={JSON.stringify(toolInput, null, 2)} language="json" />;
}

/** A failure may be one that the engine worded; what a program or a file says stays as it is. */
function outputOf(result: string, hasFailed: boolean): string {
  // Only the end is trimmed, since leading spaces may be the indentation of the first line.
  const text = result.replace(/\s+$/, '');
  return hasFailed ? translateEngineText(text) : text;
}

export default function ActivityDetails({ activity }: { activity: ActivityItem }) {
  const { t } = useTranslation();
  const setback = setbackOf(activity);
  // Read only when the activity has an error, so its value doesn't matter for a success.
  const failureKey = setback === 'blocked' || setback === 'refused' ? 'activity.whyBlocked' : 'common.error';
  const path = activity.toolInput?.file_path;
  return (
    <div className="divide-line divide-y">
      <Section title={t('activity.input')}>
        <Input {...activity} />
      </Section>
      {activity.content && (
        <Section title={t(activity.error ? failureKey : 'activity.output')}>
          <CodeBlock
            code={outputOf(activity.content, activity.error !== undefined)}
            language={typeof path === 'string' ? getLanguageFromPath(path) : undefined}
            className="[&_pre]:max-h-none"
          />
        </Section>
      )}
    </div>
  );
}
