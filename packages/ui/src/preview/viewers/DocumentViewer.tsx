import { renderAsync } from 'docx-preview';
import { HtmlFrame } from './HtmlFrame.tsx';
import { Loaded } from './Loaded.tsx';

const PAGE_LOOK =
  '<style>body{margin:0;background:#ececef}body .docx-wrapper{background:none;min-width:fit-content}body .docx-wrapper>section.docx{box-shadow:0 1px 4px #0003}</style>';

/** Laid out apart from the page, so that the document's styles and links never become part of it. */
async function toHtml(bytes: Uint8Array): Promise<string> {
  const holder = document.createElement('div');
  await renderAsync(bytes, holder, holder, { useBase64URL: true, renderAltChunks: false });
  return PAGE_LOOK + holder.innerHTML;
}

export default function DocumentViewer({ bytes, title }: { bytes: Uint8Array; title: string }) {
  return (
    <Loaded from={bytes} load={toHtml}>
      {(html) => <HtmlFrame html={html} title={title} />}
    </Loaded>
  );
}
