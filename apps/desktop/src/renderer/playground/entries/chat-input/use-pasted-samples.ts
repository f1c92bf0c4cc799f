import { useEffect } from 'react';
import { SAMPLE_ATTACHMENTS } from '../../samples/composer.ts';

const toFile = ({ name, mimeType, base64, text = '' }: (typeof SAMPLE_ATTACHMENTS)[number]) =>
  new File([base64 ? Uint8Array.from(atob(base64), (byte) => byte.charCodeAt(0)) : text], name, { type: mimeType });

/** Pastes so many sample files into the chat's composer, which has to be a fresh one for each count. */
export function usePastedSamples(sessionId: string, count: number): void {
  useEffect(() => {
    if (count === 0) return undefined;
    const detail = { sessionId, files: SAMPLE_ATTACHMENTS.slice(0, count).map(toFile) };
    const timer = setTimeout(() => window.dispatchEvent(new CustomEvent('velto:paste-files', { detail })));
    return () => clearTimeout(timer);
  }, [sessionId, count]);
}
