// Neither package offers its complete script by name.
import libraryUrl from '../../../../node_modules/docx-preview/dist/docx-preview.min.js?url';
import unzipUrl from '../../../../node_modules/jszip/dist/jszip.min.js?url';

const PATIENCE_MS = 60_000;

const PAGE_LOOK =
  '<style>body{margin:0;background:#ececef}body .docx-wrapper{background:none;min-width:fit-content}body .docx-wrapper>section.docx{box-shadow:0 1px 4px #0003}</style>';

const POLICY =
  "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; img-src data:; font-src data:";
const PAGE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><body><script>
addEventListener('message', async ({ source, data: { scripts, bytes }, ports: [port] }) => {
  if (source !== parent) return;
  try {
    for (const text of scripts) document.head.append(Object.assign(document.createElement('script'), { text }));
    const holder = document.createElement('div');
    await docx.renderAsync(bytes, holder, holder, { useBase64URL: true, renderAltChunks: false });
    port.postMessage(holder.innerHTML);
  } catch {
    port.postMessage(undefined);
  }
});
</script>`;

const readScript = async (url: string) => (await fetch(url)).text();

/**
 * A small file can unpack to more than anyone waits for, and a long report takes seconds. So it is laid out in a
 * sandboxed frame, which the browser gives a process of its own; nor do its styles and links become part of the page.
 */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const scripts = await Promise.all([unzipUrl, libraryUrl].map(readScript));
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const { port1, port2 } = new MessageChannel();
  port1.onmessage = ({ data }) => (typeof data === 'string' ? resolve(data) : reject());
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-scripts');
  frame.srcdoc = PAGE;
  frame.hidden = true;
  frame.addEventListener('load', () => frame.contentWindow?.postMessage({ scripts, bytes }, '*', [port2]), {
    once: true,
  });
  const timer = setTimeout(reject, PATIENCE_MS);
  document.body.append(frame);
  try {
    return PAGE_LOOK + (await promise);
  } finally {
    clearTimeout(timer);
    port1.close();
    frame.remove();
  }
}
