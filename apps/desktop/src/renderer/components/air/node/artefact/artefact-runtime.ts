import { COMPONENT_ARTEFACT, type AirBlockArtefact } from '@velto/shared/air/spec';
import COMPONENT_LIBRARY from './frame-library/standalone.umd.txt?raw';
import NO_CALLS from './no-calls.js?raw';

/** One answer from upstream. */
export interface ArtefactDatum {
  id: string;
  prompt: string;
  text: string;
  json?: unknown;
}

export const MAX_DATA_CHARS = 200_000;
/** A frame has no translations. */
export const TRUNCATED_NOTICE = 'Some of the data was too large to send — this shows only part of it.';

/** The one kind of trusted type is that of `no-calls.js`: with its own, a script would write what it likes. */
const POLICY =
  "default-src 'none'; img-src data: blob:; style-src 'unsafe-inline'; font-src data:; script-src 'unsafe-inline'; require-trusted-types-for 'script'; trusted-types default";
const BASE_STYLE = `*,*::before,*::after{box-sizing:border-box}
html,body{margin:0;padding:0;background:#fff;color:#111;font:14px/1.5 system-ui,sans-serif;overflow-x:hidden}`;

const SHOW_NOTICE = `document.addEventListener('DOMContentLoaded', () => {
  const band = document.createElement('div');
  band.style.cssText = 'padding:4px 10px;font:12px system-ui;color:#78350f;background:#fef3c7;border-bottom:1px solid #fcd34d';
  band.textContent = ${JSON.stringify(TRUNCATED_NOTICE)};
  document.body.prepend(band);
});`;

const SET_UP = `{
  const { html, useState, useEffect, useMemo, useCallback, useRef } = htmPreact;
  Object.assign(window, { html, useState, useEffect, useMemo, useCallback, useRef });
  window.__fail = (what, error) => {
    const text = document.createElement('pre');
    text.style.cssText = 'margin:0;padding:14px;color:#b91c1c;font:12px/1.5 monospace;white-space:pre-wrap;overflow-wrap:anywhere';
    text.textContent = what + ': ' + (error?.message || String(error));
    document.getElementById('root').replaceChildren(text);
  };
  window.onerror = (message, _file, _line, _column, error) => {
    __fail('This artefact did not run', error ?? message);
    return true;
  };
}`;

/** Later draws run in promises, whose failures never reach the error handler: a boundary catches those. */
const MOUNT = `try {
  if (typeof App !== 'function') throw new Error('nothing called App was declared');
  const { h, render, useErrorBoundary } = htmPreact;
  const Guarded = () => {
    const [error] = useErrorBoundary();
    if (!error) return h(App);
    queueMicrotask(() => __fail('This artefact did not run', error));
  };
  render(h(Guarded), document.getElementById('root'));
} catch (error) {
  __fail('This artefact did not run', error);
}`;

/** A closing tag in one of its strings would end the script there. */
const script = (source: string) => `<script>${source.replace(/<\/(?=script)/gi, '<\\/')}</script>`;

/** Cut at whole entries: half a string would be data that nobody wrote. */
function withinCap(data: readonly ArtefactDatum[]): { json: string; isCut: boolean } {
  const whole = JSON.stringify(data);
  if (whole.length <= MAX_DATA_CHARS) return { json: whole, isCut: false };
  const kept: ArtefactDatum[] = [];
  let length = 0;
  for (const datum of data) {
    length += JSON.stringify(datum).length;
    if (length > MAX_DATA_CHARS) break;
    kept.push(datum);
  }
  return { json: JSON.stringify(kept), isCut: true };
}

export function dataScript(data: readonly ArtefactDatum[]): string {
  const { json, isCut } = withinCap(data);
  const escaped = json.replace(/[<\u2028\u2029]/g, (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
  const feed = script(`window.__data = JSON.parse(${JSON.stringify(escaped)}); window.__dataTruncated = ${isCut};`);
  return isCut ? feed + script(SHOW_NOTICE) : feed;
}

export const componentDocument = (source: string): string =>
  `<div id="root"></div>${[COMPONENT_LIBRARY, SET_UP, source, MOUNT].map(script).join('')}`;

export const stripDoctype = (source: string): string =>
  source.replace(/<!doctype html>|<\/?(?:html|body)[^<>]*>/gi, '');

/** What `no-calls.js` keeps scripts from making must not stand in the text either. */
const withoutInnerPages = (html: string) => html.replaceAll(/srcdoc/gi, 'data-doc');

/** Stands before all that a model wrote, which can only tighten the policy. */
const isolation = (style = '') =>
  `<meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${POLICY}"><base target="_blank">${style}${script(NO_CALLS)}`;

/** The whole document of a frame. */
export function framed({ kind, source }: AirBlockArtefact, data: readonly ArtefactDatum[] = []): string {
  const head = isolation(`<style>${BASE_STYLE}</style>`);
  const content = kind === COMPONENT_ARTEFACT ? componentDocument(source) : stripDoctype(source);
  return `<!doctype html><html><head>${head}</head><body>${data.length > 0 ? dataScript(data) : ''}${withoutInnerPages(content)}</body></html>`;
}

/**
 * The page of a file as any browser shows it. Its tags "html" and "body" may come late: the parser gives their
 * attributes to the document that has begun.
 */
export const framedFile = (html: string): string => `<!doctype html>${isolation()}${withoutInnerPages(html)}`;

const ENCLOSURE = `<!doctype html><meta http-equiv="Content-Security-Policy" content="frame-src 'none'"><style>iframe{position:fixed;inset:0;width:100%;height:100%;border:0}</style>`;

const quoted = (text: string) => `"${text.replaceAll('&', '&amp;').replaceAll('"', '&quot;')}"`;

/**
 * Where a frame may go is up to the page around it. The window allows "data:" and "blob:", where a script would begin
 * anew without `no-calls.js`; this page between the two allows nothing.
 */
export const enclosed = (page: string, title: string): string =>
  `${ENCLOSURE}<iframe sandbox="allow-scripts" title=${quoted(title)} srcdoc=${quoted(page)}></iframe>`;
