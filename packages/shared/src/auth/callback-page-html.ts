/*
 * Builds the complete HTML page that ends a browser sign-in, with its style and script inline, so
 * it loads nothing else. The outcome decides the wording, the card's colour and whether a closing
 * script is included. Texts are translated first and escaped last, just before they enter the
 * markup.
 */
import { say } from '../i18n/say.ts';
import { translateEngineText } from '../i18n/engine-text.ts';
import { i18n } from '../i18n/instance.ts';

/** The page that a browser shows when a provider has sent it back to this machine. */
export interface CallbackPageOptions {
  title: string;
  isSuccess: boolean;
  errorDetail?: string;
  /** Who began the sign-in; the page looks the same for both. */
  appType?: AppType;
  /** Offered on the page, and followed by itself after a moment. */
  deeplinkUrl?: string;
}

export type AppType = 'desktop' | 'terminal';

/**
 * Leaves time to read the message. Only the success page closes itself; a failure stays open with
 * its reason.
 */
const CLOSE_DELAY_MS = 1500;

export function callbackPageHtml(options: CallbackPageOptions, site?: string): string {
  const { title, isSuccess, errorDetail, deeplinkUrl } = options;
  // A given detail replaces the general message, and its English prefix goes through
  // `translateEngineText` with it.
  const failure = errorDetail ? `Authorization failed: ${errorDetail}` : say('engine.signIn.page.failed').words;
  const outcome = translateEngineText(isSuccess ? say('engine.signIn.page.done').words : failure);
  const hint = isSuccess ? say('engine.signIn.page.return').words : say('engine.signIn.page.tryAgain').words;
  const link = deeplinkUrl ? `<a class="button" href="${escapeHtml(deeplinkUrl)}">Velto</a>` : '';
  return `<!doctype html>
<html lang="${i18n.resolvedLanguage ?? 'en'}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Velto - ${escapeHtml(translateEngineText(title))}</title>
<style>${STYLE}</style>
</head>
<body>
${siteLink(site)}
<p class="card ${isSuccess ? 'success' : 'failure'}">${escapeHtml(outcome)}</p>
<p class="hint">${escapeHtml(translateEngineText(hint))}</p>
${link}
${isSuccess ? `<script>${closingScript(deeplinkUrl)}</script>` : ''}
</body>
</html>`;
}

function siteLink(site: string | undefined): string {
  if (!site) return '';
  // `new URL` throws for anything but an absolute URL, so `site` needs its scheme; the label shows
  // the host alone.
  const label = escapeHtml(new URL(site).hostname);
  return `<a class="hint" href="${escapeHtml(site)}" target="_blank" rel="noopener noreferrer">${label}</a>`;
}

/**
 * Read only when a page is built, so it can stand below the function that uses it. `overflow-wrap`
 * breaks long error details that have no spaces.
 */
const STYLE = `
:root { color-scheme: light dark; font: 15px/1.5 system-ui, sans-serif; }
body { min-height: 90vh; margin: 0; padding: 1rem; display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 0.75rem; text-align: center; }
p { margin: 0; }
.card { max-width: 32rem; padding: 1rem 1.5rem; border-radius: 0.75rem; overflow-wrap: anywhere; }
.success { background: light-dark(#e3f5e9, #16351f); color: light-dark(#14532d, #b6efc8); }
.failure { background: light-dark(#fdeaea, #40191a); color: light-dark(#7f1d1d, #f8c9c9); }
.hint { opacity: 0.7; }
.button { padding: 0.4rem 1rem; border: 1px solid; border-radius: 0.5rem; color: inherit; text-decoration: none; }`;

function closingScript(deeplinkUrl: string | undefined): string {
  // "</script>" inside the text would end the script.
  const link = deeplinkUrl && JSON.stringify(deeplinkUrl).replaceAll('<', '\\u003c');
  // The link is opened before the window closes; without one the script only closes.
  // `JSON.stringify` has already quoted the link as a string literal, in which the escape reads as
  // "<" again.
  return `setTimeout(() => { ${link ? `location.href = ${link}; ` : ''}window.close(); }, ${CLOSE_DELAY_MS});`;
}

const ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

function escapeHtml(text: string): string {
  // One pass over the text, so the "&" of an entity just written isn't escaped a second time.
  return text.replace(/[&<>"']/g, (character) => ENTITIES[character]!);
}
