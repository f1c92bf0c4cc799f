/*
 * Draws what a command printed, cut into coloured pieces, and below it the exit code if there is
 * one: faint for 0, in the destructive colour for any other number.
 */
import { useMemo } from 'react';
import { useTranslation } from 'react-i18next';
import { LongText } from '../../foreign/LongText.tsx';
import { toColouredPieces } from '../ansi.ts';

export function TerminalOutput({ output, exitCode }: { output: string; exitCode?: number }) {
  const { t } = useTranslation();
  // Blank space at the end goes first. A change of the exit code alone cuts nothing anew.
  const pieces = useMemo(() => toColouredPieces(output.trimEnd()), [output]);
  return (
    <div className="px-4 py-3">
      <pre dir="ltr" className="font-mono text-[12.5px] leading-5 [overflow-wrap:anywhere] whitespace-break-spaces">
        {pieces.map(({ text, className }, index) => (
          <span key={index} className={className}>
            <LongText>{text}</LongText>
          </span>
        ))}
      </pre>
      {exitCode !== undefined && (
        <p className={`mt-2 text-sm ${exitCode === 0 ? 'text-faint' : 'text-destructive-ink'}`}>
          {t('preview.exitCode', { code: exitCode })}
        </p>
      )}
    </div>
  );
}
