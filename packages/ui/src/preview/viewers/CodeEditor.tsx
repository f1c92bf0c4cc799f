/*
 * Edits or shows code with highlighting by laying a transparent text area over a coloured copy of
 * the same text. The value belongs to the caller: typing goes out through onChange, and both
 * layers change once the new value comes back in. Highlighting yields tokens for each line, and
 * until they are there the lines are drawn without them.
 */
import { useContext, useEffect, useEffectEvent, type ComponentProps, type KeyboardEvent } from 'react';
import { cn } from '../../cn.ts';
import { LANGUAGE_MAP } from '../../language.ts';
import { CodeLine } from '../../markdown/code/CodeLines.tsx';
import { useHighlightedCode } from '../../markdown/code/highlight.ts';
import { HighlightThemeContext } from '../../markdown/MarkdownContext.tsx';

export interface CodeEditorProps extends Pick<ComponentProps<'textarea'>, 'id' | 'aria-invalid' | 'aria-describedby'> {
  value: string;
  language?: string;
  onChange?: (value: string) => void;
  readOnly?: boolean;
  /**
   * Called once, in the first animation frame after mounting, and not at all if the editor is gone
   * before that.
   */
  onReady?: () => void;
  className?: string;
  placeholder?: string;
}

/** Both layers must break their lines at the same places. */
const LAYER = 'p-6 font-mono text-[14px] leading-[1.6] [overflow-wrap:anywhere] whitespace-pre-wrap';

/** Shift+Tab stays the keyboard's way out. The command keeps the browser's undo, which setting the value would not. */
function indent(event: KeyboardEvent): void {
  // Without preventDefault, Tab would also move the focus away. A read-only editor does not use
  // this handler, so Tab moves on as usual there.
  if (event.key !== 'Tab' || event.shiftKey) return;
  event.preventDefault();
  document.execCommand('insertText', false, '  ');
}

/** An invisible text area over the coloured text. */
export function CodeEditor(props: CodeEditorProps) {
  // What remains in field, such as the id and the aria attributes, goes to the text area first, so
  // the editor's own props win over it.
  const { value, language = 'markdown', onChange, readOnly, className, onReady, ...field } = props;
  const name = language.toLowerCase();
  const lines = useHighlightedCode(value, LANGUAGE_MAP.get(name) ?? name, useContext(HighlightThemeContext), true);
  // Reads the latest onReady without being a dependency, so a new callback does not start the
  // effect again.
  const tellReady = useEffectEvent(() => onReady?.());
  useEffect(() => {
    const frame = requestAnimationFrame(() => tellReady());
    return () => cancelAnimationFrame(frame);
  }, []);
  // The outer box does the scrolling. The coloured text sets the height and the text area is
  // stretched over it with its own overflow hidden, so the two cannot scroll apart. Empty lines
  // keep the height of one line, or the caret would drift from the text below them.
  return (
    <div dir="ltr" className={cn('bg-background size-full overflow-auto', className)}>
      <div className="relative min-h-full">
        <pre aria-hidden className={LAYER}>
          {value.split('\n').map((text, index) => (
            <span key={index} className="block min-h-lh">
              <CodeLine text={text} tokens={lines?.[index]} />
            </span>
          ))}
        </pre>
        <textarea
          {...field}
          value={value}
          readOnly={readOnly}
          spellCheck={false}
          onChange={({ target }) => !readOnly && onChange?.(target.value)}
          onKeyDown={readOnly ? undefined : indent}
          className={cn(
            LAYER,
            'caret-foreground placeholder:text-faint absolute inset-0 size-full resize-none overflow-hidden text-transparent outline-none',
            readOnly && 'cursor-default',
          )}
        />
      </div>
    </div>
  );
}
