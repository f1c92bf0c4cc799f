/*
 * Carries chosen resources from one workspace to another: export, narrowing to what was chosen,
 * perhaps a question to the user, then the import. The question comes before the import because it
 * is the last point at which nothing has been written to the target. The result is counted by
 * describeOutcome and shown in the toast that began as the loading one. Local targets go through
 * this app's own import, remote ones through a call to their server.
 */
import type { Workspace } from '@velto/shared/config/types';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { SendResourceRequest } from '../../../atoms/shell.ts';
import { keepOwnZone } from '../../../lib/automations/own-clock.ts';
import { desktopApi, type DesktopApi } from '../../../lib/desktop-api.ts';
import { confirmForeignText } from '../../ui/confirm-foreign-text.tsx';
import { toast } from '../../ui/toaster.tsx';

type Resources = Parameters<DesktopApi['importResources']>[1]['resources'];

const write = (value: unknown) => JSON.stringify(value, null, 2);

/**
 * atob gives one character for each byte, so the bytes are gathered first and then read as UTF-8.
 * Taken directly, a letter such as é would show as two characters.
 */
const readText = ({ contentBase64 }: { contentBase64: string }) =>
  new TextDecoder().decode(Uint8Array.from(atob(contentBase64), (character) => character.charCodeAt(0)));

/** The programs that connectors start, what agents may do with them unasked, and automations. */
function listActing({ sources = [], automations = [] }: Resources): string[] {
  // Sources without an mcp entry give undefined here, and the filter below drops them along with
  // those that name no command.
  const programs = sources.map(({ config }) => config['mcp'] as { command?: string } | undefined);
  // The pattern ignores case and allows trailing characters that are not word characters, so
  // "./permissions.json" and "Permissions.JSON " both match.
  const rules = sources.flatMap(({ files }) =>
    files.filter((file) => /permissions\.json\W*$/i.test(file.relativePath)),
  );
  return [
    ...programs.filter((mcp) => mcp?.command).map(write),
    ...rules.map(readText),
    ...automations.map(({ event, matcher }) => write({ [event]: matcher })),
  ];
}

/** Another server says what its connector or automation is, and need not say what its list has shown. */
async function confirmActing(resources: Resources, names: { name: string; target: string }): Promise<boolean> {
  const parts = listActing(resources);
  // Skills are not listed by listActing, so a bundle of skills alone goes on without a question.
  if (parts.length === 0) return true;
  return confirmForeignText({
    title: i18n.t('sendResource.actsTitle', names),
    body: i18n.t('sendResource.actsBody'),
    text: parts.join('\n\n'),
    confirmLabel: i18n.t('common.send'),
  });
}

type ResourceBundle = Parameters<DesktopApi['importResources']>[1];
type ResourceKind = keyof ResourceBundle['resources'];
type ResourceImportResult = Awaited<ReturnType<DesktopApi['importResources']>>;
type ResourceImportBucket = ResourceImportResult['skills'];

interface Names {
  name: string;
  target: string;
}

/** Another server may export more than it was asked for, such as an automation that would then act on this machine. */
function keepChosen(bundle: ResourceBundle, kind: ResourceKind, ids: readonly string[]): ResourceBundle {
  // A kind that the bundle lacks becomes an empty list, which later counts as failed rather than
  // throwing.
  const entries: { slug?: string; id?: string }[] = bundle.resources[kind] ?? [];
  const chosen = entries.filter(({ slug, id }) => ids.includes(slug ?? id ?? ''));
  // The resources are built anew with the one kind, so entries of another kind are dropped even
  // when their id was among the chosen.
  return { ...bundle, resources: { [kind]: chosen } };
}

/** A daily task that is sent from here to a server still runs at the hour that its user knows. */
function keepHours(bundle: ResourceBundle): ResourceBundle {
  // Works on copies and leaves the given bundle as it was.
  const { automations, ...others } = bundle.resources;
  if (!automations) return bundle;
  const timed = automations.map((entry) => ({ ...entry, matcher: keepOwnZone(entry.matcher) }));
  return { ...bundle, resources: { ...others, automations: timed } };
}

/** What the target has already is never written over. */
function importInto({ id, remoteServer }: Workspace, bundle: ResourceBundle): Promise<Partial<ResourceImportResult>> {
  if (!remoteServer) return desktopApi().importResources(id, bundle, 'skip');
  // The server knows the workspace by remoteWorkspaceId, not by the id that it has in this app.
  const { url, token, remoteWorkspaceId } = remoteServer;
  const call = desktopApi().invokeOnServer(
    url,
    token,
    RPC_CHANNELS.resources.IMPORT,
    remoteWorkspaceId,
    bundle,
    'skip',
  );
  return call as Promise<ResourceImportResult>;
}

/** Whatever neither arrived nor was there counts as failed, also what the export left out. */
export function describeOutcome(wanted: number, bucket: Partial<ResourceImportBucket> | undefined, names: Names) {
  // A missing bucket counts as zero. With 3 wanted, 1 imported and 1 skipped, 1 has failed.
  const imported = bucket?.imported?.length ?? 0;
  const skipped = bucket?.skipped?.length ?? 0;
  const failed = wanted - imported - skipped;
  const outcome = (type: 'success' | 'info' | 'warning', key: string) => ({
    type,
    text: i18n.t(key, { ...names, imported, skipped, failed }),
  });
  // The order matters: with 1 wanted and nothing arrived, failed is 1 too, and the next test would
  // call that partly sent. Once failures are ruled out, no imports means that the target had them
  // all.
  if (imported + skipped === 0) return outcome('warning', 'sendResource.nothingSent');
  if (failed > 0) return outcome('warning', 'sendResource.partlySent');
  if (imported === 0) return outcome('info', 'sendResource.alreadyExists');
  return outcome('success', skipped > 0 ? 'sendResource.sentSome' : 'sendResource.sent');
}

function isOlderServer(error: unknown): boolean {
  // The fallback lets a thrown null or undefined be taken apart too.
  const { code, message } = (error ?? {}) as { code?: string; message?: string };
  return code === 'CHANNEL_NOT_FOUND' || Boolean(message?.includes('No handler for'));
}

/** Tells the user how it went. False when it is worth another try. */
export async function sendResources(
  workspaceId: string,
  request: SendResourceRequest,
  target: Workspace,
): Promise<boolean> {
  const { resourceType, resourceIds, resourceLabel } = request;
  // "skill" becomes "skills", the key under which the export, the bundle and the import result
  // hold this kind. The const assertion keeps the literal type that indexing needs.
  const kind = `${resourceType}s` as const;
  const names = { name: resourceLabel, target: target.name };
  // The later toasts reuse this id and so take the place of the loading one.
  const id = toast.loading(i18n.t('sendResource.sending', names));
  try {
    const { bundle, warnings } = await desktopApi().exportResources(workspaceId, { [kind]: resourceIds });
    if (warnings.length > 0) console.warn('Warnings of the export:', warnings);
    const chosen = keepChosen(bundle, kind, resourceIds);
    const { mode } = await desktopApi().getTransportConnectionState();
    // In remote mode the bundle was exported by another server, so the user sees its acting parts
    // first. A refusal returns false before anything is imported.
    if (mode === 'remote' && !(await confirmActing(chosen.resources, names))) {
      toast.dismiss(id);
      return false;
    }
    // Between two remote workspaces, or two local ones, the schedule goes over unchanged.
    const isLeaving = mode === 'local' && target.remoteServer;
    const bucket = (await importInto(target, isLeaving ? keepHours(chosen) : chosen))[kind];
    const { type, text } = describeOutcome(resourceIds.length, bucket, names);
    // The note on stripped secrets goes with a success. Other outcomes show the first failure
    // instead.
    const isShort = type === 'success' && warnings.some((warning) => warning.includes('stripped'));
    const reason = describeFailure(bucket?.failed?.[0]?.error);
    toast[type](text, { id, description: isShort ? i18n.t('sendResource.secretsStayed', names) : reason });
    // Also true after a warning such as "nothing sent", since the import itself ran. False comes
    // from a refusal or a throw.
    return true;
  } catch (error) {
    const description = isOlderServer(error) ? i18n.t('sendResource.olderServer', names) : describeFailure(error);
    toast.error(i18n.t('sendResource.failed', names), { id, description });
    return false;
  }
}
