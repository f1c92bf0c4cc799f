import { CountedScroll, ForeignBlock } from '@velto/ui';
import type { ReactNode } from 'react';
import { confirmUnlessAsking, type ConfirmOptions } from './confirm.ts';

interface ForeignTextQuestion extends Omit<ConfirmOptions, 'description'> {
  /** Stands above the text. */
  body: ReactNode;
  text: string;
}

/** Asks about a text that another program brought, and shows all of it. */
export const confirmForeignText = ({ body, text, ...question }: ForeignTextQuestion): Promise<boolean> =>
  confirmUnlessAsking({
    ...question,
    description: (
      <CountedScroll className="max-h-[55vh]">
        {body}
        <ForeignBlock className="mt-3">{text}</ForeignBlock>
      </CountedScroll>
    ),
  });
