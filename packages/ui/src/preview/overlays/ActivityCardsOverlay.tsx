/*
 * Shows one tool call as cards for its input and its output, inside the frame that previews share.
 * Which cards appear, with their titles and the text to copy, is decided by extractOverlayCards.
 * The input card then picks a view from the fields that were sent, and the output card from the
 * type that extractOverlayData returns, unless the call failed.
 */
import { translateEngineText } from '@velto/shared/i18n/engine-text';
import { useMemo, type ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { readTodos } from '../../chat/todos.ts';
import { describeTool } from '../../chat/tool-label.ts';
import type { ActivityItem } from '../../chat/turns.ts';
import { ForeignBlock } from '../../foreign/ForeignText.tsx';
import { toVisiblePieces } from '../../foreign/hidden-text.ts';
import { FencedBlock } from '../../markdown/blocks/BlockCode.tsx';
import { CodeBlock } from '../../markdown/code/CodeBlock.tsx';
import { CopyButton } from '../../markdown/code/CopyButton.tsx';
import { extractOverlayCards, extractOverlayData, picturesIn } from '../tool-results.ts';
import { CodeViewer } from '../viewers/CodeViewer.tsx';
import { JsonViewer } from '../viewers/JsonViewer.tsx';
import { MarkdownDocument } from '../viewers/MarkdownDocument.tsx';
import { TerminalOutput } from '../viewers/TerminalOutput.tsx';
import { OverlayFrame, type OverlayProps } from './OverlayFrame.tsx';

const CARD = 'bg-fill-1 ring-line rounded-md ring-1 ring-inset';

function Section({ title, textToCopy, children }: { title: string; textToCopy?: string; children: ReactNode }) {
  return (
    <section className="px-5 py-2 last:pb-5">
      <div className="flex h-8 items-center justify-between">
        <h3 className="text-faint text-sm font-medium">{title}</h3>
        {textToCopy && <CopyButton text={textToCopy} className="size-6 [&>svg]:size-3.5" />}
      </div>
      {children}
    </section>
  );
}

/** The text that matters of a call: a command, a written document; anything else as it was sent. */
function Input({ toolName, toolInput = {} }: ActivityItem) {
  // The cases below go from the special to the general, and whatever fits none of them ends as
  // JSON.
  const { command, content, file_path: path } = toolInput;
  // Has to come before the plain case below: a command in which toVisiblePieces finds anything but
  // text goes to ForeignBlock instead of the highlighted code.
  if (typeof command === 'string' && toVisiblePieces(command).some(({ type }) => type !== 'text'))
    return <ForeignBlock isCode>{command}</ForeignBlock>;
  if (typeof command === 'string')
    return (
      <CodeBlock code={command} language="bash" className="[--part-height:200px] [&_pre]:whitespace-break-spaces" />
    );
  // Content that is not a string falls through to the JSON at the end.
  if (toolName === 'Write' && typeof content === 'string')
    return (
      <div className={CARD}>
        <MarkdownDocument content={content} filePath={String(path)} />
      </div>
    );
  // A list from which no steps can be read falls through as well, instead of leaving an empty
  // card.
  const steps = toolName === 'TodoWrite' ? readTodos(toolInput) : [];
  if (steps.length > 0) {
    // The steps become a Markdown task list: a completed "Run tests" turns into "- [x] Run tests",
    // and any other status leaves the box empty.
    const lines = steps.map((step) => `- [${step.status === 'completed' ? 'x' : ' '}] ${step.content}`);
    return (
      <div className={CARD}>
        <MarkdownDocument content={lines.join('\n')} />
      </div>
    );
  }
  // The path stands alone only if it is the sole field. With a second one beside it the whole
  // input is shown, so that nothing that was sent is hidden.
  const isOnlyPath = typeof path === 'string' && Object.keys(toolInput).length === 1;
  if (isOnlyPath) return <CodeBlock code={path} />;
  // A call without any input ends here as "{}".
  return <CodeBlock code={JSON.stringify(toolInput, null, 2)} language="json" />;
}

function Pictures({ paths }: { paths: string[] }) {
  if (paths.length === 0) return null;
  const [only] = paths;
  // A single picture is given as src, several as items labelled from 1, so two paths get the
  // labels "1" and "2". It is turned into JSON text because FencedBlock takes its content as code.
  const block =
    paths.length === 1 ? { src: only } : { items: paths.map((src, at) => ({ src, label: String(at + 1) })) };
  return (
    <div className="px-4">
      <FencedBlock language="image-preview" code={JSON.stringify(block)} isIncomplete={false} />
    </div>
  );
}

function Output({ activity }: { activity: ActivityItem }) {
  // Computed before the return for failures, since hooks must run in the same order on every
  // render. A new activity object makes it run again.
  const shown = useMemo(() => extractOverlayData(activity), [activity]);
  // A failure may be one that the engine worded; what a program or a file says stays as it is.
  if (activity.error !== undefined) return <TerminalOutput output={translateEngineText(activity.content!.trimEnd())} />;
  switch (shown.type) {
    case 'code':
      return (
        <CodeViewer
          code={shown.content}
          filePath={shown.filePath}
          startLine={shown.startLine}
          className="max-h-[60vh]"
        />
      );
    case 'terminal':
      return (
        <>
          <TerminalOutput {...shown} />
          <Pictures paths={picturesIn(shown.output)} />
        </>
      );
    case 'json':
      return <JsonViewer data={shown.data} />;
    case 'markdown':
      return <MarkdownDocument content={shown.content} />;
  }
}

/** One call with its input and its output. */
export function ActivityCardsOverlay({ activity, ...frame }: OverlayProps & { activity: ActivityItem }) {
  const { t } = useTranslation();
  // Without a labelKey there is nothing to translate, and the name itself becomes the title.
  const { labelKey, name, target } = describeTool(activity);
  return (
    <OverlayFrame {...frame} title={labelKey ? t(labelKey) : name} subtitle={target} fitsContent>
      {extractOverlayCards(activity).map(({ kind, titleKey, textToCopy }) => (
        <Section key={kind} title={t(titleKey)} textToCopy={textToCopy}>
          {kind === 'input' ? (
            <Input {...activity} />
          ) : (
            <div className={CARD}>
              <Output activity={activity} />
            </div>
          )}
        </Section>
      ))}
    </OverlayFrame>
  );
}
