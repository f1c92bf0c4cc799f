import type { ElementFacts, Point } from '../browser-pane-fns.ts';
import { FOREIGN_CREDENTIAL_FIELD_RE, FOREIGN_RISKY_ACTION_RE } from './foreign-labels.ts';
import { safeEvaluate } from './page-metrics.ts';
import { report } from './report.ts';
import type { BrowserCommandResult, RiskyAction, VerbCall } from './types.ts';

/** The answer that stops a verb; nothing when it may go on. */
type Stop = Promise<BrowserCommandResult | undefined>;

const RISKY_ACTION_RE =
  /\b(submit|buy|purchase|pay|paying|payment|checkout|place\s?order|order\s?now|delete|remove|destroy|transfer|withdraw|deposit|send\s?money|confirm|subscribe|unsubscribe|cancel|book\s?now|reserve|sign\s?up|sign\s?contract)\b/i;

const CREDENTIAL_FIELD_RE =
  /pass\s?word|passcode|\b(pin|cvv|cvc|ssn|otp)\b|security\s?code|card\s?number|\bccnum|social\s?security|routing\s?number|account\s?number|one[-\s]?time|2fa|mfa|seed\s?phrase|secret|private\s?key/i;

export const CREDENTIAL_REFUSAL =
  "Refused: this looks like a credential field (password, card number, security code, or similar). The app never enters credentials — signing in and entering secrets is the user's job. Stop and ask the user to fill this field themselves in the browser window.";

export const looksLikeRiskyAction = (label: string): boolean =>
  RISKY_ACTION_RE.test(label) || FOREIGN_RISKY_ACTION_RE.test(label);

export function looksLikeCredentialField({ type = '', name = '', id = '' }: Partial<ElementFacts>): boolean {
  const label = `${name} ${id}`;
  return (
    type.toLowerCase() === 'password' || CREDENTIAL_FIELD_RE.test(label) || FOREIGN_CREDENTIAL_FIELD_RE.test(label)
  );
}

/** A field may also give itself away by its label alone. */
export const isCredentialField = (field: Partial<ElementFacts>): boolean =>
  looksLikeCredentialField(field) || (field.type !== undefined && looksLikeCredentialField({ name: field.label }));

/** Without a ref it is about the element that has the focus. */
export async function guardCredentialField({ fns }: VerbCall, ref?: string): Stop {
  return isCredentialField(await fns.describeElement(ref)) ? report(CREDENTIAL_REFUSAL) : undefined;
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

export const asksFirst = ({ context }: Pick<VerbCall, 'context'>) =>
  context !== undefined && context.getPermissionMode() !== 'allow-all';

/** What would be pressed or done, and on which page. Without a label it is harmless. */
type Look = () => Promise<{ label?: string; url: string }>;

/** Parts of an address change while one reads, and so does the time that is left on "Book now (4:59)". */
const placeOf = ({ label = '', url }: Awaited<ReturnType<Look>>) =>
  `${url.split(/[?#]/, 1)[0]} ${label.replace(/\d+:\d\d/g, '')}`;

async function confirm({ context, fns }: VerbCall, action: RiskyAction, look: Look): Stop {
  const asked = await look();
  const { label, url } = asked;
  if (!label) return undefined;
  if (!context?.confirmRiskyAction) {
    return report(
      `Refused: "${label}" looks irreversible and no confirmation channel is available. Ask the user to perform this action themselves in the browser window.`,
    );
  }
  const isApproved = await context.confirmRiskyAction({ action, label, url });
  if (!isApproved) return report(`Cancelled: the user declined the irreversible action "${label}".`);
  // A page can lead on to a shop's while its user reads, and the press that they allow would buy something there.
  if (placeOf(await look()) === placeOf(asked)) return void (await fns.allowNextAct?.());
  return report(`Stopped: the page has changed since the user was asked about "${label}". Look at it again first.`);
}

export async function guardRiskyClick(call: VerbCall, target: string | Point): Stop {
  if (!asksFirst(call)) return undefined;
  return confirm(call, 'click', async () => {
    const { label, url } = await call.fns.describeElement(target);
    return { label: looksLikeRiskyAction(label) ? label.trim() : undefined, url };
  });
}

/** Enter and the space bar press the button that has the focus, and Enter in a field sends its form. */
export async function guardRiskyKeys(call: VerbCall, characters: string): Stop {
  if (!asksFirst(call) || !/[ \r\n]/.test(characters)) return undefined;
  return confirm(call, 'press', async () => {
    const { label, takesText, submitLabel, url } = await call.fns.describeElement();
    const pressed = [takesText ? '' : label, /[\r\n]/.test(characters) ? (submitLabel ?? '') : ''];
    return { label: pressed.find(looksLikeRiskyAction)?.trim(), url };
  });
}

/** A list that the page draws itself is chosen from by clicks, and they may hit any button. */
export async function guardRiskyChoice(call: VerbCall, ref: string, option: string): Stop {
  if (!asksFirst(call)) return undefined;
  return confirm(call, 'click', async () => {
    const { type, label, url } = await call.fns.describeElement(ref);
    const isPlain = type?.startsWith('select-');
    return { label: isPlain ? undefined : [label, option].find(looksLikeRiskyAction)?.trim(), url };
  });
}

/** A file that was handed to a site can't be taken back. */
export async function guardUpload(call: VerbCall, ref: string, paths: string[]): Stop {
  if (!asksFirst(call)) return undefined;
  const label = paths.join(', ');
  return confirm(call, 'upload', async () => ({ label, url: (await call.fns.describeElement(ref)).url }));
}
