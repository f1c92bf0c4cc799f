/*
 * Draws an answer's text as full Markdown that can be selected.
 */
import { memo } from 'react';
import { Markdown, type MarkdownProps } from '../markdown/Markdown.tsx';

interface AirAnswerProps extends Pick<MarkdownProps, 'isStreaming' | 'onUrlClick' | 'onFileClick'> {
  text: string;
  draggableImages?: boolean;
}

/** A block's answer, the same wherever a canvas is shown. */
export const AirAnswer = memo(function AirAnswer({ text, draggableImages, ...markdown }: AirAnswerProps) {
  return (
    <div
      className="min-w-0 cursor-auto select-text"
      onDragStart={(event) => {
        // Drag events bubble up from the rendered Markdown, so this one handler covers its images;
        // a drag of selected text still starts.
        if (!draggableImages && event.target instanceof HTMLImageElement) event.preventDefault();
      }}
    >
      <Markdown mode="full" {...markdown}>
        {text}
      </Markdown>
    </div>
  );
});
