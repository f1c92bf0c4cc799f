/*
 * Ties stored annotations to the places in the page where their text is drawn now, paints them,
 * and keeps track of the one that is open. Stored passages and a fresh selection both go through
 * VisibleText, so their positions count in the text a reader sees and not in the Markdown source.
 * The hook has two independent effects: one repaints when the annotations or the open passage
 * change, the other listens for the mouse and the Shift key and sets the open passage.
 */
import type { AnnotationV1, Message } from '@velto/core/index';
import { createAnnotation, getAnnotationNoteText, locateAnnotation } from '@velto/ui';
import { useEffect, useMemo, useState } from 'react';
import { useLatest } from '../../../lib/use-latest.ts';
import { keepPainted } from '../marks/paint.ts';
import { VisibleText } from '../marks/visible-text.ts';

export interface MarkedPassage {
  annotation: AnnotationV1;
  range: Range;
  /** Selected, and not saved yet. */
  isNew?: boolean;
}

const ANSWER = '[data-message-id]';

export function findPassages(within: HTMLElement, messages: Message[]): MarkedPassage[] {
  return messages.flatMap(({ id, annotations = [] }) => {
    const answer = within.querySelector(`[data-message-id="${CSS.escape(id)}"]`);
    if (!answer) return [];
    const visible = new VisibleText(answer);
    return annotations.flatMap((stored) => {
      // The text may have changed since the annotation was stored, so its place is searched again.
      // A passage that is not found is left out of the result without an error.
      const passage = locateAnnotation(stored, visible.text);
      const range = passage && visible.rangeOf(passage);
      // The copy names the message that holds the annotation now, whatever id was stored in it;
      // the stored object itself is not changed.
      const annotation = {
        ...stored,
        target: { ...stored.target, source: { ...stored.target.source, messageId: id } },
      };
      return range ? [{ annotation, range }] : [];
    });
  });
}

function selectedPassage(content: HTMLElement, sessionId: string): MarkedPassage | undefined {
  const selection = getSelection();
  if (!selection || selection.isCollapsed) return undefined;
  const selected = selection.getRangeAt(0);
  const answers = [...content.querySelectorAll<HTMLElement>(ANSWER)].filter((one) => selected.intersectsNode(one));
  // An annotation belongs to one message, so a selection that touches two answers, or none, marks
  // nothing.
  if (answers.length !== 1) return undefined;
  const visible = new VisibleText(answers[0]!);
  const passage = visible.passageOf(selected);
  const range = passage && visible.rangeOf(passage);
  if (!range) return undefined;
  const source = { sessionId, messageId: answers[0]!.dataset.messageId! };
  return { annotation: createAnnotation(source, visible.text, passage), range, isNew: true };
}

/** A highlight gets no clicks of its own. */
const isUnder = ({ clientX: x, clientY: y }: MouseEvent, { range }: MarkedPassage) =>
  [...range.getClientRects()].some((box) => x >= box.left && x <= box.right && y >= box.top && y <= box.bottom);

/** Paints the marked passages of the drawn answers, and opens the one that is selected or clicked. */
export function useAnnotations(sessionId: string, messages: Message[], content: HTMLElement | null) {
  const [open, setOpen] = useState<MarkedPassage>();
  const annotated = useMemo(() => messages.filter(({ annotations }) => annotations?.length), [messages]);
  const annotatedNow = useLatest(annotated);

  useEffect(() => {
    // With nothing to paint, no observer is set up that would run on every change of the page.
    if (!content || (annotated.length === 0 && !open)) return undefined;
    return keepPainted(content, () => {
      // A saved passage that is open is already among the found ones; a new one is not in the
      // messages yet and must be added by hand.
      const passages = [...findPassages(content, annotated), ...(open?.isNew ? [open] : [])];
      const ranges = (hasNote: boolean) =>
        passages
          .filter(({ annotation }) => Boolean(getAnnotationNoteText(annotation)) === hasNote)
          .map(({ range }) => range);
      return { annotation: ranges(false), 'annotation-note': ranges(true) };
    });
  }, [content, annotated, open]);

  useEffect(() => {
    if (!content) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    const openAt = (event: MouseEvent) => {
      if (event.button !== 0 || (event.target as Element).closest('a, button, input, textarea')) return;
      // After the click that follows, which would close the popup again.
      timer = setTimeout(() => {
        // Where passages overlap, the last one found wins. Reading the annotations through
        // annotatedNow lets the listeners stay in place when messages change.
        const clicked = () => findPassages(content, annotatedNow()).findLast((passage) => isUnder(event, passage));
        const passage = selectedPassage(content, sessionId) ?? clicked();
        if (passage) setOpen(passage);
      });
    };
    // A selection that the keyboard makes is finished when Shift is let go.
    const openSelected = ({ key }: KeyboardEvent) => {
      const passage = key === 'Shift' && selectedPassage(content, sessionId);
      // An open passage stays open: letting go of Shift while a note is being written must not
      // replace it.
      if (passage) setOpen((shown) => shown ?? passage);
    };
    content.addEventListener('mouseup', openAt);
    document.addEventListener('keyup', openSelected);
    return () => {
      // Otherwise a click just before a change of chat could still open a passage of the old one.
      clearTimeout(timer);
      content.removeEventListener('mouseup', openAt);
      document.removeEventListener('keyup', openSelected);
    };
  }, [content, sessionId, annotatedNow]);

  return { open, setOpen, annotated };
}
