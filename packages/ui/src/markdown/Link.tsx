import type { ComponentProps, MouseEvent } from 'react';
import { escapeToLine } from '../foreign/hidden-text.ts';
import { isWebAddress, linkedFile, linkedLine, spellHost } from './links.ts';
import { useMarkdownActions } from './MarkdownContext.tsx';

/** Gets its target unchecked. Only a web address ever reaches the element; what is not a file either stays text. */
export function Link({ href = '', children }: ComponentProps<'a'>) {
  const { onUrlClick, onFileClick } = useMarkdownActions();
  const isWeb = isWebAddress(href);
  const file = isWeb ? undefined : linkedFile(href);
  if (!isWeb && !file) return <span>{children}</span>;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button > 1) return;
    if (file) onFileClick?.(file, linkedLine(href));
    else onUrlClick?.(href);
  };
  return (
    <a
      href={isWeb ? href : '#file'}
      title={escapeToLine(file ?? spellHost(href))}
      rel="noreferrer"
      onClick={open}
      onAuxClick={open}
    >
      {children}
    </a>
  );
}
