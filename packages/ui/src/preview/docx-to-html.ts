import { renderAsync } from 'docx-preview';

const PAGE_LOOK =
  '<style>body{margin:0;background:#ececef}body .docx-wrapper{background:none;min-width:fit-content}body .docx-wrapper>section.docx{box-shadow:0 1px 4px #0003}</style>';

/** Laid out apart from the page, so that the document's styles and links never become part of it. */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const holder = document.createElement('div');
  await renderAsync(bytes, holder, holder, { useBase64URL: true, renderAltChunks: false });
  return PAGE_LOOK + holder.innerHTML;
}
