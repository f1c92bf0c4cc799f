import { disguisedHost } from '@velto/shared/utils/network/disguised-host';
import type { Element, ElementContent } from 'hast';
import { createContext, useContext, type ComponentProps, type KeyboardEvent, type MouseEvent } from 'react';
import { escapeToLine } from '../foreign/hidden-text.ts';
import { isWebAddress, linkedFile, linkedLine, spellHost } from './links.ts';
import { useMarkdownActions } from './MarkdownContext.tsx';

function wordsOf(node: ElementContent): string {
  if (node.type !== 'element') return 'value' in node ? node.value : '';
  return node.tagName === 'img' ? String(node.properties.alt) : node.children.map(wordsOf).join('');
}

/** With an address the browser would show that of our own page in a corner of the window, and copy it with the text. */
export const FILE_LINK = {
  role: 'link',
  tabIndex: 0,
  className: 'cursor-pointer',
  onKeyDown: (event: KeyboardEvent<HTMLElement>) => event.key === 'Enter' && event.currentTarget.click(),
};

/** A picture's file within a link: what is meant is the link. */
const InLinkContext = createContext(false);

/** Gets its target unchecked. Only a web address ever reaches the element; what is not a file either stays text. */
export function Link({ href = '', children, node }: ComponentProps<'a'> & { node?: Element }) {
  const { onUrlClick, onFileClick, isToBeApproved } = useMarkdownActions();
  const isInLink = useContext(InLinkContext);
  const isWeb = isWebAddress(href);
  const file = isWeb ? undefined : linkedFile(href);
  if (isInLink || (!isWeb && !file)) return <span>{children}</span>;
  // A text that is to be approved has all its targets written out already.
  const host = node && !isToBeApproved ? disguisedHost(wordsOf(node), href) : undefined;
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button > 1) return;
    if (file) onFileClick?.(file, linkedLine(href));
    else onUrlClick?.(href);
  };
  return (
    <a
      {...(isWeb ? { href } : FILE_LINK)}
      title={escapeToLine(file ?? spellHost(href))}
      rel="noreferrer"
      onClick={open}
      onAuxClick={open}
    >
      <InLinkContext value>{children}</InLinkContext>
      {host && <span data-search-exclude="true">{` (${host})`}</span>}
    </a>
  );
}
