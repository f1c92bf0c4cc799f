/*
 * Puts text that is already in memory into overlay frames: code, Markdown, JSON, terminal output
 * and sets of changes. Nothing here reads a file; the overlays work out titles, subtitles or
 * badges from their props and pass the content to a viewer. The order in which props are spread
 * into the frame matters: what stands before the spread is a default, what stands after it
 * overrides the caller.
 */
import { useTranslation } from 'react-i18next';
import { ForeignBlock } from '../../foreign/ForeignText.tsx';
import { ChangesView } from '../lazy-viewers.ts';
import { PreviewHeaderBadge } from '../PreviewHeader.tsx';
import type { ReadResult } from '../tool-results.ts';
import type { ChangesViewProps } from '../viewers/ChangesView.tsx';
import { CodeViewer } from '../viewers/CodeViewer.tsx';
import { JsonViewer } from '../viewers/JsonViewer.tsx';
import { MarkdownDocument, type MarkdownDocumentProps } from '../viewers/MarkdownDocument.tsx';
import { TerminalOutput } from '../viewers/TerminalOutput.tsx';
import { OverlayFrame, type OverlayProps } from './OverlayFrame.tsx';

interface CodePreviewProps extends OverlayProps, ReadResult {
  language?: string;
  mode?: 'read' | 'write';
  /** The one to show first. */
  line?: number;
}

export function CodePreviewOverlay(props: CodePreviewProps) {
  const { t } = useTranslation();
  const { content, filePath, language, mode, startLine = 1, numLines, totalLines } = props;
  // Both counts must be present and above zero, or there is no subtitle. With a start of 7, 3
  // lines and a total of 40, the range is 7 to 9 of 40, because the first line counts too.
  const range = numLines && totalLines && { from: startLine, to: startLine + numLines - 1, total: totalLines };
  const badges = mode === 'write' && <PreviewHeaderBadge variant="success" label={t('preview.written')} />;
  // An empty file still gets its viewer, but empty content that comes with an error leaves the
  // viewer out.
  return (
    <OverlayFrame
      {...props}
      subtitle={range ? t('preview.lineRange', range) : undefined}
      badges={badges}
      textToCopy={content}
    >
      {(content || !props.error) && (
        <CodeViewer code={content} filePath={filePath} language={language} startLine={startLine} line={props.line} />
      )}
    </OverlayFrame>
  );
}

export function DocumentFormattedMarkdownOverlay(
  props: OverlayProps & MarkdownDocumentProps & { variant?: 'response' | 'plan' },
) {
  const { t } = useTranslation();
  const untitled = props.filePath ? undefined : t('preview.response');
  // The caller's title comes first, then the label for a plan. Only text without a path is called
  // a response; with a path the title stays undefined, and the frame still receives `filePath`.
  const title = props.title ?? (props.variant === 'plan' ? t('preview.plan') : untitled);
  return (
    <OverlayFrame {...props} title={title} textToCopy={props.content}>
      <MarkdownDocument {...props} />
    </OverlayFrame>
  );
}

export function GenericOverlay(props: OverlayProps & { content: string }) {
  return <DocumentFormattedMarkdownOverlay {...props} />;
}

/** `data` is absent for an empty file. `content` is the text that it was read from. */
export function JSONPreviewOverlay({ data, content, ...frame }: OverlayProps & { data?: unknown; content?: string }) {
  // Without `content` the JSON is written out by a function, so that work waits until the frame
  // calls it. `JSON.stringify` returns undefined for absent data, hence the empty string at the
  // end. A `data` of null is a value and is shown.
  return (
    <OverlayFrame {...frame} textToCopy={content ?? (() => JSON.stringify(data, null, 2) ?? '')}>
      {data !== undefined && <JsonViewer data={data} />}
    </OverlayFrame>
  );
}

interface TerminalPreviewProps extends OverlayProps {
  command: string;
  output: string;
  exitCode?: number;
  toolType?: 'bash' | 'grep' | 'glob';
  description?: string;
}

export function TerminalPreviewOverlay({
  command,
  output,
  exitCode,
  toolType = 'bash',
  description,
  ...frame
}: TerminalPreviewProps) {
  const { t } = useTranslation();
  const title = t(toolType === 'bash' ? 'preview.command' : 'preview.search');
  // Title and subtitle stand before the spread, so a caller can replace them; the text to copy is
  // fixed to the output.
  return (
    <OverlayFrame title={title} subtitle={description} {...frame} textToCopy={output} fitsContent>
      <div className="border-line border-b px-4 py-3">
        <ForeignBlock isCode>{command}</ForeignBlock>
      </div>
      <TerminalOutput output={output} exitCode={exitCode} />
    </OverlayFrame>
  );
}

export function MultiDiffPreviewOverlay(props: OverlayProps & ChangesViewProps) {
  const { t } = useTranslation();
  return (
    <OverlayFrame title={t('turn.changes')} {...props} fitsContent>
      <ChangesView changes={props.changes} consolidated={props.consolidated} focusedChangeId={props.focusedChangeId} />
    </OverlayFrame>
  );
}
