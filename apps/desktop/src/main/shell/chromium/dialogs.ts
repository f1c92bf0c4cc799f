/*
 * Asks the user for a button, for files or for a folder, and turns the answer into the shell's
 * result types. With a page, a request travels as JSON into dialog-script.js, which runs inside
 * that page through evaluate(). The system's own dialogs serve for message boxes without a page
 * and, first of all, for folders in a visible browser. A page that goes away or fails counts as a
 * cancelled dialog.
 */
import { readFileSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { i18n } from '@velto/shared/i18n/instance';
import { expandPath } from '@velto/shared/utils/paths';
import { chooseFolders } from '../system/choose-folder.ts';
import { showMessage } from '../system/show-message.ts';
import type { MessageBoxSpec, OpenDialogResult, OpenDialogSpec, Page } from '../types.ts';

/**
 * Read once, when the module loads. Without `export default` the text is a plain function
 * expression, which evaluate() can put in brackets and call. Only the first match is removed, so
 * the words must not appear earlier in the script.
 */
const script = readFileSync(join(import.meta.dirname, 'dialog-script.js'), 'utf8').replace('export default ', '');

interface RemoteObject {
  objectId?: string;
  value?: unknown;
}

interface TextAnswer {
  button: number;
  text: string;
}

/** Shows the box inside the parent's page, or through the system while there is no page. */
export async function askWithBox(page: Page | undefined, spec: MessageBoxSpec): Promise<number> {
  // The last button cancels unless the spec says otherwise: for three buttons cancelId is 2, for
  // the single 'OK' it is 0.
  const { buttons = ['OK'], defaultId = 0, cancelId = buttons.length - 1 } = spec;
  const complete = { ...spec, buttons, defaultId, cancelId };
  if (!page) return await showMessage(complete);
  const answer = await ask<TextAnswer>(page, { kind: 'message', ...complete });
  // A page that went away meanwhile can't have meant yes.
  return answer?.button ?? cancelId;
}

/** Files come from the browser's own chooser, which knows their real paths; it has none for folders. */
export async function askForPaths(
  page: Page | undefined,
  spec: OpenDialogSpec,
  isVisible: boolean,
): Promise<OpenDialogResult> {
  if (spec.properties?.includes('openDirectory')) {
    // Only null leads on to the page's own dialog. An empty list is an answer too, and becomes a
    // cancelled result without a second question.
    const chosen = isVisible ? await chooseFolders(spec) : null;
    if (!chosen && spec.isSystemOnly) return { canceled: true, filePaths: [], isUnavailable: true };
    return resultOf(chosen ?? (page ? await askForFolder(page, spec) : []));
  }
  return resultOf(page ? await askForFiles(page, spec) : []);
}

const resultOf = (filePaths: string[]): OpenDialogResult => ({ canceled: filePaths.length === 0, filePaths });

async function askForFolder(page: Page, spec: OpenDialogSpec): Promise<string[]> {
  let value = spec.defaultPath ?? homedir();
  let error = '';
  for (;;) {
    const answer: TextAnswer | null = await ask<TextAnswer>(page, {
      kind: 'text',
      title: spec.title || i18n.t('shell.chooseFolder'),
      message: i18n.t('shell.chooseFolderHint'),
      buttons: [i18n.t('common.cancel'), i18n.t('common.open')],
      defaultId: 1,
      cancelId: 0,
      value,
      error,
    });
    // 1 is the place of the open button in the list above. Cancelling gives 0 and a lost page
    // gives null, and both end the loop.
    if (answer?.button !== 1) return [];
    value = answer.text.trim();
    const path = expandPath(value, homedir());
    // Empty input, a missing path and a plain file all fail here. The dialog then comes back with
    // the trimmed text still in it and the error below.
    if (value && (await stat(path).catch(() => null))?.isDirectory()) return [path];
    error = i18n.t('shell.noSuchFolder');
  }
}

async function askForFiles(page: Page, { properties = [], filters = [] }: OpenDialogSpec): Promise<string[]> {
  const extensions = filters.flatMap((filter) => filter.extensions);
  // ['png', 'jpg'] becomes '.png,.jpg'. One '*' among the filters lifts the limit for all of them.
  const accept = extensions.includes('*') ? '' : extensions.map((extension) => `.${extension}`).join(',');
  const request = { kind: 'files', multiple: properties.includes('multiSelections'), accept };
  // Not by value: File objects would lose their identity as JSON, and DOM.getFileInfo needs a
  // handle to each.
  const files = await evaluate(page, request, false);
  if (!files?.objectId) return [];
  const { result } = (await page.cdp('Runtime.getProperties', { objectId: files.objectId, ownProperties: true })) as {
    result: { name: string; value?: RemoteObject }[];
  };
  // The array's own properties include `length`; only the indexes '0', '1' and so on hold files.
  const listed = result.filter(({ name }) => /^\d+$/.test(name));
  const infos = listed.map(({ value }) => page.cdp('DOM.getFileInfo', { objectId: value?.objectId }));
  return ((await Promise.all(infos)) as { path: string }[]).map(({ path }) => path).filter(Boolean);
}

async function ask<T>(page: Page, request: object): Promise<T | null> {
  const answer = await evaluate(page, request, true);
  return (answer?.value as T | undefined) ?? null;
}

/** Null when the page went away before the user answered. */
async function evaluate(page: Page, request: object, returnByValue: boolean): Promise<RemoteObject | null> {
  page.focus();
  const expression = `(${script})(${JSON.stringify(request)})`;
  const options = { expression, awaitPromise: true, userGesture: true, returnByValue };
  const answer = await page.cdp('Runtime.evaluate', options).catch(() => null);
  const { result, exceptionDetails } = (answer ?? {}) as { result?: RemoteObject; exceptionDetails?: object };
  return exceptionDetails ? null : (result ?? null);
}
