/** Being drawn loads nothing from elsewhere. Links ask for a new window, which the sandbox refuses. */
const PREAMBLE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'"><base target="_blank">`;

/** Never with scripts or the same origin: the page around it holds the client API. */
export function HtmlFrame({ html, title }: { html: string; title: string }) {
  return (
    <iframe sandbox="" srcDoc={PREAMBLE + html} title={title} className="block size-full bg-[#fff] scheme-light" />
  );
}
