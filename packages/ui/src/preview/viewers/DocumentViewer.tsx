/*
 * Turns the bytes of a document into HTML and shows it in a sandboxed frame, with notices while
 * waiting or on failure.
 */
import { docxToHtml } from '../docx-to-html.ts';
import { HtmlFrame } from './HtmlFrame.tsx';
import { Loaded } from './Loaded.tsx';

export default function DocumentViewer({ bytes, title }: { bytes: Uint8Array; title: string }) {
  return (
    <Loaded from={bytes} load={docxToHtml}>
      {(html) => <HtmlFrame html={html} title={title} className="bg-fill-1" />}
    </Loaded>
  );
}
