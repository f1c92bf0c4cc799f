// A few words can keep the library busy for hours, and nothing interrupts it. So it runs in a sandboxed frame: the
// browser gives that a process of its own, which ends with the frame.
import libraryUrl from 'mermaid/dist/mermaid.min.js?url';
import type { MermaidConfig } from 'mermaid';
import { windowFonts } from './window-fonts.ts';

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline' 'unsafe-eval'";
const PAGE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${POLICY}"><body><script>
addEventListener('message', ({ source: sender, data: { library, family, faces }, ports: [port] }) => {
  if (sender !== parent) return;
  document.body.style.fontFamily = family;
  for (const face of faces) document.fonts.add(new FontFace(face.family, face.bytes, face.descriptors));
  document.head.append(Object.assign(document.createElement('script'), { text: library }));
  port.onmessage = async ({ data: { id, source, config } }) => {
    try {
      await document.fonts.ready;
      mermaid.initialize(config);
      port.postMessage((await mermaid.render(id, source)).svg);
    } catch {
      port.postMessage(undefined);
    }
  };
  port.postMessage('ready');
});
</script>`;

export interface Drawing {
  id: string;
  source: string;
  config: MermaidConfig;
}

export class DrawingFrame {
  readonly #holder = document.createElement('div');
  readonly #channel = new MessageChannel();

  /** One at a time. Nothing for a source that is no diagram; never settles when the library doesn't. */
  async draw(drawing: Drawing): Promise<string | undefined> {
    const drawn = this.#nextMessage();
    this.#channel.port1.postMessage(drawing);
    const svg = await drawn;
    return typeof svg === 'string' ? svg : undefined;
  }

  /** Settles when the library has loaded. */
  async open(): Promise<void> {
    const [library, fonts] = await Promise.all([fetch(libraryUrl).then((answer) => answer.text()), windowFonts()]);
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts');
    frame.srcdoc = PAGE;
    // Unseen, but laid out: the library measures its texts.
    frame.style.cssText = 'position: fixed; top: 0; left: 0; width: 100%; height: 1px; border: 0; opacity: 0';
    frame.addEventListener(
      'load',
      () => frame.contentWindow?.postMessage({ library, ...fonts }, '*', [this.#channel.port2]),
      { once: true },
    );
    this.#holder.inert = true;
    this.#holder.attachShadow({ mode: 'closed' }).append(frame);
    const ready = this.#nextMessage();
    document.body.append(this.#holder);
    await ready;
  }

  dispose(): void {
    this.#channel.port1.close();
    this.#holder.remove();
  }

  #nextMessage(): Promise<unknown> {
    const { port1 } = this.#channel;
    return new Promise((resolve) => {
      port1.addEventListener('message', ({ data }) => resolve(data), { once: true });
      port1.start();
    });
  }
}
