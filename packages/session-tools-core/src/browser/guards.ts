import type { ElementFacts } from '../browser-pane-fns.ts';
import { safeEvaluate } from './page-metrics.ts';
import { report } from './report.ts';
import type { BrowserCommandResult, VerbCall } from './types.ts';

/** The answer that stops a verb; nothing when it may go on. */
type Stop = Promise<BrowserCommandResult | undefined>;

const RISKY_ACTION_RE =
  /\b(submit|buy|purchase|pay|paying|payment|checkout|place\s?order|order\s?now|delete|remove|destroy|transfer|withdraw|deposit|send\s?money|confirm|subscribe|unsubscribe|cancel|book\s?now|reserve|sign\s?up|sign\s?contract)\b/i;

const CREDENTIAL_FIELD_RE =
  /pass\s?word|passcode|\b(pin|cvv|cvc|ssn|otp)\b|security\s?code|card\s?number|\bccnum|social\s?security|routing\s?number|account\s?number|one[-\s]?time|2fa|mfa|seed\s?phrase|secret|private\s?key/i;

export const CREDENTIAL_REFUSAL =
  "Refused: this looks like a credential field (password, card number, security code, or similar). The app never enters credentials — signing in and entering secrets is the user's job. Stop and ask the user to fill this field themselves in the browser window.";

export const looksLikeRiskyAction = (label: string): boolean => RISKY_ACTION_RE.test(label);

export function looksLikeCredentialField({ type = '', name = '', id = '' }: Partial<ElementFacts>): boolean {
  return type.toLowerCase() === 'password' || CREDENTIAL_FIELD_RE.test(`${name} ${id}`);
}

/** Without a ref it is about the element that has the focus. */
export async function guardCredentialField({ fns }: VerbCall, ref?: string): Stop {
  const field = await fns.describeElement(ref);
  const isRefused =
    looksLikeCredentialField(field) || (field.type !== undefined && looksLikeCredentialField({ name: field.label }));
  return isRefused ? report(CREDENTIAL_REFUSAL) : undefined;
}

export async function guardSignedIn({ fns, context }: VerbCall): Stop {
  const marker = await context?.getSignedInMarker?.();
  if (!marker) return undefined;
  const text = await safeEvaluate(fns, `document.body?.innerText ?? ''`);
  if (typeof text !== 'string' || text.includes(marker)) return undefined;
  return report(
    `Stopped: this browser session does not look signed in — the expected marker "${marker}" is not on the page. The app never signs in for you. Ask the user to sign in in the browser window, then continue.`,
  );
}

const asksFirst = ({ context }: VerbCall) => context !== undefined && context.getPermissionMode() !== 'allow-all';

async function confirm({ context }: VerbCall, action: string, label: string, url: string): Stop {
  if (!context?.confirmRiskyAction) {
    return report(
      `Refused: "${label}" looks irreversible and no confirmation channel is available. Ask the user to perform this action themselves in the browser window.`,
    );
  }
  const isApproved = await context.confirmRiskyAction({ action, label, url });
  return isApproved ? undefined : report(`Cancelled: the user declined the irreversible action "${label}".`);
}

export async function guardRiskyClick(call: VerbCall, ref: string): Stop {
  if (!asksFirst(call)) return undefined;
  const { label, url } = await call.fns.describeElement(ref);
  return looksLikeRiskyAction(label) ? confirm(call, 'click', label.trim(), url) : undefined;
}

/** A list that the page draws itself is chosen from by clicks, and they may hit any button. */
export async function guardRiskyChoice(call: VerbCall, ref: string, option: string): Stop {
  if (!asksFirst(call)) return undefined;
  const { type, label, url } = await call.fns.describeElement(ref);
  const risky = type?.startsWith('select-') ? undefined : [label, option].find(looksLikeRiskyAction);
  return risky ? confirm(call, 'click', risky.trim(), url) : undefined;
}

/** A file that was handed to a site can't be taken back. */
export async function guardUpload(call: VerbCall, ref: string, paths: string[]): Stop {
  if (!asksFirst(call)) return undefined;
  return confirm(call, 'upload', paths.join(', '), (await call.fns.describeElement(ref)).url);
}
