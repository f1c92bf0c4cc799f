/*
 * Shows one file in a dialog and lets the user edit, save or drop it. `useEditedFile` holds the
 * text and its state; `Body` chooses from that state what to draw and hands each change back
 * through `edit`, while the footer saves or closes. A finished save and an agreed close both end
 * in `onClose`.
 */
import { Spinner } from '@velto/ui';
import { lazy, Suspense } from 'react';
import { useTranslation } from 'react-i18next';
import { Button } from '../button.tsx';
import { confirmDiscard } from '../confirm.ts';
import { Dialog, DialogContent, DialogFooter, DialogTitle } from '../dialog.tsx';
import { Empty, EmptyContent, EmptyDescription, EmptyHeader, EmptyTitle } from '../display/empty.tsx';
import { LoadingIndicator } from '../display/loading-indicator.tsx';
import { isMarkdown, joinFrontmatter, splitFrontmatter } from './frontmatter.ts';
import { useEditedFile } from './use-edited-file.ts';

/**
 * `lazy` wants a default export, so the named one is wrapped. The import runs when a Markdown file
 * is first drawn.
 */
const RichEditor = lazy(async () => ({ default: (await import('@velto/ui/editor')).TiptapMarkdownEditor }));

interface MarkdownFileEditorDialogProps {
  open: boolean;
  filePath: string;
  title: string;
  onClose: () => void;
  onSaved?: (content: string) => void;
  /** What it finds is shown, and keeps the text from being saved. */
  findProblem?: (content: string) => string | undefined;
}

function Body({ filePath, title, file }: { filePath: string; title: string; file: ReturnType<typeof useEditedFile> }) {
  const { t } = useTranslation();
  const { reading, kept, edit, retry } = file;
  const loading = <LoadingIndicator className="flex-1" />;
  if (reading.status === 'loading') return loading;
  if (reading.status === 'failed') {
    return (
      <Empty role="alert">
        <EmptyHeader>
          <EmptyTitle>{t('editor.readFailed')}</EmptyTitle>
          <EmptyDescription>{reading.message}</EmptyDescription>
        </EmptyHeader>
        <EmptyContent>
          <Button variant="outline" onClick={retry}>
            {t('common.retry')}
          </Button>
        </EmptyContent>
      </Empty>
    );
  }
  if (!isMarkdown(filePath)) {
    // A textarea gives its value with `\n` alone, so the file's line ends are put back at each
    // change. One `\r\n` decides for the whole text: after an edit, 'a\r\nb\n' has `\r\n` in both
    // places.
    const lineEnd = reading.text.includes('\r\n') ? '\r\n' : '\n';
    return (
      <textarea
        autoFocus
        aria-label={title}
        spellCheck={false}
        defaultValue={kept ?? reading.text}
        className="min-h-0 flex-1 resize-none p-5 font-mono outline-none"
        onChange={(event) => edit(event.target.value.replaceAll(/\r?\n/g, lineEnd))}
      />
    );
  }
  // `kept` is fixed at mounting, so the front half stays the same while the user types. It is put
  // before each change again, because `edit` must get the whole file and not just the visible
  // body.
  const [front, body] = splitFrontmatter(kept ?? reading.text);
  return (
    <Suspense fallback={loading}>
      <RichEditor label={title} initialMarkdown={body} onChange={(next) => edit(joinFrontmatter(front, next))} />
    </Suspense>
  );
}

function OpenEditor({ filePath, title, onClose, onSaved, findProblem }: MarkdownFileEditorDialogProps) {
  const { t } = useTranslation();
  const file = useEditedFile(filePath);
  // Untouched text is not checked, so a file that was faulty before shows no problem until it is
  // edited. Edits kept from an earlier opening are checked at once.
  const problem = file.edited === undefined ? undefined : findProblem?.(file.edited);
  // Every way of closing the dialog comes through here and does nothing during a save. The kept
  // copy goes only after the user has agreed, or the edits would be lost on a refusal.
  const close = async () => {
    if (file.isSaving) return;
    if (file.isDirty && !(await confirmDiscard())) return;
    file.discard();
    onClose();
  };
  const save = async () => {
    const written = await file.save();
    // Undefined means that the user declined or the save failed; the dialog then stays open with
    // the edits. An emptied file answers '', which counts as written, so a test for falsy values
    // would be wrong here.
    if (written === undefined) return;
    onSaved?.(written);
    onClose();
  };
  return (
    <Dialog open onOpenChange={() => void close()}>
      <DialogContent
        data-form=""
        showCloseButton={false}
        className="h-[84%] max-h-[900px] w-[96%] max-w-[1180px] gap-0 p-0"
      >
        <DialogTitle className="border-line shrink-0 truncate border-b px-5 py-3">{title}</DialogTitle>
        <div inert={file.isSaving} className="flex min-h-0 flex-1 flex-col">
          <Body filePath={filePath} title={title} file={file} />
        </div>
        <DialogFooter className="border-line mt-0 border-t px-5 py-3">
          {problem && (
            <p role="alert" className="text-destructive-ink min-w-0 flex-1 self-center wrap-anywhere">
              {problem}
            </p>
          )}
          <Button variant="outline" disabled={file.isSaving} onClick={() => void close()}>
            {t('common.cancel')}
          </Button>
          <Button
            type="submit"
            disabled={!file.isDirty || file.isSaving || Boolean(problem)}
            onClick={() => void save()}
          >
            {file.isSaving && <Spinner />}
            {t('common.save')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}

/** Edits one file in place: Markdown with its formatting and without its front matter, anything else as plain text. */
export function MarkdownFileEditorDialog(props: MarkdownFileEditorDialogProps) {
  // The key gives another path a fresh `OpenEditor`, since the state inside takes up its kept
  // edits only at mounting.
  return props.open ? <OpenEditor key={props.filePath} {...props} /> : null;
}
