import { ForeignPage } from '../../foreign/ForeignPage.tsx';

/** Being drawn loads nothing from elsewhere. Links ask for a new window, which the sandbox refuses. */
const PREAMBLE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="default-src 'none'; img-src data:; font-src data:; style-src 'unsafe-inline'"><base target="_blank">`;

/**
 * For a frame or a `preconnect` link the browser calls the host before it asks the policy, and a host's name can carry
 * data. Renamed in the text: a tree that was cleaned and written out again may be read as another one.
 */
const withoutConnections = (html: string): string =>
  html.replaceAll(/<(?:link|frame)(?=[\s/>])/gi, '<meta').replaceAll(/<(\/?)iframe(?=[\s/>])/gi, '<$1noframes');

/** Never with scripts or the same origin: the page around it holds the client API. */
export function HtmlFrame({ html, ...frame }: { html: string; title: string; className?: string }) {
  return <ForeignPage {...frame} text={html} sandbox="" srcDoc={PREAMBLE + withoutConnections(html)} />;
}
