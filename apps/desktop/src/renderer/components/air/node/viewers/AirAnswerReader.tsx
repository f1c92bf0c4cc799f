/*
 * Shows the answers of one or more blocks as a single page to read and copy. The ids are resolved
 * against the canvas, and a block that is busy has its stored answer withheld, so that its section
 * falls back to the live text of the present run. Copying, the closing mark and the notice that
 * something is being written follow from the same two facts: which blocks are busy and which have
 * a stored answer.
 */
import { blockTitle, findBlock, isBusy, type AirBlock } from '@velto/shared/air/spec';
import { escapeToLine, IconButton, PreviewOverlay } from '@velto/ui';
import { Check, Copy } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { toast } from '../../../ui/toaster.tsx';
import { useAir } from '../../air-context.ts';
import { AirAnswer } from '../answer/AirAnswer.tsx';
import { AirPromptText } from '../answer/AirPromptText.tsx';
import { useBlockTurn } from '../use-block-turn.ts';

function Reading({ block, output, number }: { block: AirBlock; output: string | undefined; number?: number }) {
  const { t } = useTranslation();
  // The hook loads the session only for a block that is busy or ended without an answer; for a
  // finished one the stored output is enough.
  const { liveText } = useBlockTurn(block);
  // A prompt of nothing but blanks becomes empty, and the quote above the answer is left out.
  const prompt = block.prompt.trim();
  return (
    <article className="flex flex-col gap-5">
      {prompt && (
        <blockquote className="border-accent/50 border-l-2 pl-4">
          <p className="text-faint mb-1 flex items-center gap-2 text-xs font-medium">
            {number && <span className="bg-fill-2 tabular rounded-sm px-1.5">{number}</span>}
            <span className="tracking-wide uppercase">{t('air.reader.asked')}</span>
            <span className="ml-auto font-normal">{block.model}</span>
          </p>
          <AirPromptText text={prompt} className="text-muted text-md" />
        </blockquote>
      )}
      <AirAnswer text={output ?? liveText ?? ''} isStreaming={block.status === 'running'} />
    </article>
  );
}

/** Answers on their own, one below the other at reading width. */
export function AirAnswerReader({ blockIds, onClose }: { blockIds: readonly string[]; onClose: () => void }) {
  const { t } = useTranslation();
  const { canvas, outputs } = useAir();
  // An id that is no longer on the canvas is dropped, so the numbers count the blocks found, not
  // the ids given.
  const blocks = blockIds.flatMap((id) => findBlock(canvas, id) ?? []);
  const isWriting = blocks.some(({ status }) => isBusy(status));
  // While a block runs again, its last answer is still known.
  const answerOf = ({ id, status }: AirBlock) => (isBusy(status) ? undefined : outputs[id]);
  // Stored answers of idle blocks only, with a Markdown rule between them. Of three blocks with
  // the second running, the first and third are copied; live text is left out.
  const content = blocks.flatMap((block) => answerOf(block) ?? []).join('\n\n---\n\n');
  // Both outcomes are handled here, so the button can drop the promise without an unhandled
  // rejection.
  const copy = () =>
    navigator.clipboard.writeText(content).then(
      () => toast.success(t('air.reader.copied')),
      () => toast.error(t('air.reader.copyFailed')),
    );
  const actions = (
    <>
      {isWriting && (
        <span className="text-accent-ink mr-2 text-sm motion-safe:animate-pulse">{t('air.reader.writing')}</span>
      )}
      <IconButton
        icon={<Copy />}
        label={t('air.reader.copy')}
        tooltip={false}
        disabled={!content}
        onClick={() => void copy()}
      />
    </>
  );
  // The first block with a title names the whole page, which need not be the first block.
  const title = escapeToLine(blocks.map(blockTitle).find(Boolean) ?? t('air.header.titlePlaceholder'));
  // The closing mark needs every block idle and some text that is not blank. Numbers appear from
  // two blocks on.
  return (
    <PreviewOverlay isOpen onClose={onClose} title={title} actions={actions} className="h-full max-w-none">
      <div className="mx-auto flex max-w-[46rem] flex-col gap-12 px-6 py-10">
        {blocks.map((block, index) => (
          <Reading
            key={block.id}
            block={block}
            output={answerOf(block)}
            number={blocks.length > 1 ? index + 1 : undefined}
          />
        ))}
        {!isWriting && content.trim() && (
          <p className="text-faint flex items-center justify-center gap-1.5 text-sm">
            <Check aria-hidden className="size-3.5" />
            {t('air.reader.end')}
          </p>
        )}
      </div>
    </PreviewOverlay>
  );
}
