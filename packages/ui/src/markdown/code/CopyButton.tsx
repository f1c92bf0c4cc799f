/*
 * Copies a text to the clipboard and shows a check mark for 1.4 seconds. A text given as a
 * function is made on the click, which spares the work until then.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { IconButton } from '../../widgets/IconButton.tsx';

export function CopyButton({ text, className }: { text: string | (() => string); className?: string }) {
  const { t } = useTranslation();
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return undefined;
    const timer = setTimeout(() => setCopied(false), 1400);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = async () => {
    await navigator.clipboard.writeText(typeof text === 'string' ? text : text());
    // Reached only once the clipboard has taken the text, so a refused write shows no check mark.
    setCopied(true);
  };
  return (
    <IconButton
      icon={isCopied ? <Check /> : <Copy />}
      label={t(isCopied ? 'common.copied' : 'common.copy')}
      className={className}
      onClick={() => void copy()}
    />
  );
}
