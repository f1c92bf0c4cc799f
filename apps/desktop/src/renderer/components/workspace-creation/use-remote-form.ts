/*
 * Holds the state of the form for a remote server and drives it through one `submit`, whose effect
 * depends on how far the form has come. For a new connection the first submit tests the server and
 * lists its workspaces; the next takes the chosen one, or creates it, and calls `onCreate` with a
 * local folder. To reconnect, one submit tests the address and calls `onUpdate`. A certificate in
 * the test's answer halts both until the user has decided and submits again.
 */
import type { RemoteServerConfig, Workspace } from '@velto/shared/config/types';
import { describeFailure } from '@velto/shared/i18n/engine-text';
import { i18n } from '@velto/shared/i18n/instance';
import { RPC_CHANNELS } from '@velto/shared/protocol/channels';
import type { RemoteWorkspaceSummary, UntrustedCertificate } from '@velto/shared/protocol/host';
import { useState } from 'react';
import { desktopApi } from '../../lib/desktop-api.ts';
import { findFolderForRemote } from './folder-names.ts';
import type { StepProps } from './ChoiceStep.tsx';

/**
 * Stands in `selected` for a workspace yet to be made. It has to differ from the ids of the
 * server, or `proceed` would find one in place of creating it.
 */
export const CREATE_NEW_VALUE = '__create_new__';

export interface RemoteStepProps extends StepProps {
  reconnectWorkspace?: Workspace;
  onUpdate: (workspaceId: string, server: RemoteServerConfig) => Promise<void>;
}

export function useRemoteForm({ reconnectWorkspace, onCreate, onUpdate }: RemoteStepProps) {
  const known = reconnectWorkspace?.remoteServer;
  const [typed, setTyped] = useState({ url: known?.url ?? '', token: known?.token ?? '' });
  // Undefined until a test has succeeded, which is how `proceed` tells the first submit from the
  // second.
  const [server, setServer] = useState<{ version?: string; workspaces: RemoteWorkspaceSummary[] }>();
  const [selected, setSelected] = useState<string>();
  const [newName, setNewName] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const [certificate, setCertificate] = useState<UntrustedCertificate & { isAccepted?: boolean }>();
  // Sockets take a web address too, but only "wss:" goes through the proxy and asks about an unknown certificate.
  const url = typed.url.trim().replace(/^http(?=s?:)/i, 'ws');
  const token = typed.token.trim();

  /** Undefined while the user has to decide about the server's certificate. */
  const reach = async () => {
    const accepted = certificate?.isAccepted ? certificate.fingerprint : undefined;
    const result = await desktopApi().testRemoteConnection(url, token, accepted);
    // Replaces the shown certificate together with its acceptance, so one that comes back has to
    // be decided on again.
    setCertificate(result.certificate);
    if (result.certificate) return undefined;
    if (!result.ok) throw new Error(result.error);
    return result;
  };
  const test = async () => {
    const result = await reach();
    if (!result) return;
    const workspaces = result.remoteWorkspaces ?? [];
    setServer({ version: result.serverVersion, workspaces });
    // None on the server selects creating, a single one is selected itself, and with two or more
    // the user has to choose before `canSubmit` holds.
    setSelected(workspaces.length > 1 ? undefined : (workspaces[0]?.id ?? CREATE_NEW_VALUE));
  };
  /** The new workspace is then chosen, so that a second try after a local failure doesn't make another one. */
  const createOnServer = async () => {
    const answer = await desktopApi().invokeOnServer(url, token, RPC_CHANNELS.server.CREATE_WORKSPACE, newName.trim());
    const made = answer as RemoteWorkspaceSummary;
    // If the tested server has been cleared meanwhile, it stays so.
    setServer((tested) => tested && { ...tested, workspaces: [...tested.workspaces, made] });
    setSelected(made.id);
    return made;
  };
  const proceed = async () => {
    if (known && !(await reach())) return undefined;
    // Only address and token change; the workspace on the server remains the one that was stored.
    if (known) return onUpdate(reconnectWorkspace.id, { url, token, remoteWorkspaceId: known.remoteWorkspaceId });
    if (!server) return test();
    // `CREATE_NEW_VALUE` matches no listed id and so leads to creation.
    const { id, name } = server.workspaces.find((workspace) => workspace.id === selected) ?? (await createOnServer());
    // The folder may differ from the name: if the slug `team` is taken, `team-remote` is tried,
    // then `team-2`. The name itself is passed on unchanged.
    return onCreate((await findFolderForRemote(name)).path, name, { url, token, remoteWorkspaceId: id });
  };
  const submit = () => {
    setBusy(true);
    setError(undefined);
    proceed()
      .catch((failure: unknown) => setError(describeFailure(failure) ?? i18n.t('toast.serverUnreachable')))
      .finally(() => setBusy(false));
  };
  /** What was found out belongs to the old address. */
  const type = (changes: Partial<typeof typed>) => {
    setTyped({ ...typed, ...changes });
    setServer(undefined);
    // A new token alone keeps the certificate, which belongs to the address.
    if (changes.url !== undefined) setCertificate(undefined);
  };
  const accept = (isAccepted: boolean) => setCertificate((shown) => shown && { ...shown, isAccepted });
  // A name of nothing but spaces counts as no choice.
  const hasChoice = selected === CREATE_NEW_VALUE ? newName.trim() : selected;
  const canSubmit = Boolean(url && token && (!server || hasChoice));
  return {
    typed,
    type,
    server,
    selected,
    setSelected,
    newName,
    setNewName,
    certificate,
    accept,
    isBusy,
    error,
    canSubmit,
    submit,
  };
}
