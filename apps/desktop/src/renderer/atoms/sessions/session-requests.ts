import { atom, type Getter, type Setter, type WritableAtom } from 'jotai';
import type { PendingCredentialRequest, PendingPermissionRequest } from '../../event-processor/index.ts';
import {
  mergeSessionOptions,
  type SessionOptions,
  type SessionOptionUpdates,
} from '../../lib/sessions/session-options.ts';

type Queues<Request> = ReadonlyMap<string, readonly Request[]>;

/** What agents wait for, by session and in the order in which it was asked. A session without requests has no entry. */
export const pendingPermissionsAtom = atom<Queues<PendingPermissionRequest>>(new Map());
export const pendingCredentialsAtom = atom<Queues<PendingCredentialRequest>>(new Map());

/** Sessions whose options differ from the defaults. */
export const sessionOptionsAtom = atom<ReadonlyMap<string, SessionOptions>>(new Map());

type QueueAtom<Request> = WritableAtom<Queues<Request>, [Queues<Request>], void>;

function changeQueue<Request>(
  get: Getter,
  set: Setter,
  queue: QueueAtom<Request>,
  sessionId: string,
  change: (requests: readonly Request[]) => readonly Request[],
): void {
  const queues = get(queue);
  const requests = change(queues.get(sessionId) ?? []);
  if (requests.length === 0 && !queues.has(sessionId)) return;
  const next = new Map(queues);
  if (requests.length > 0) next.set(sessionId, requests);
  else next.delete(sessionId);
  set(queue, next);
}

/** The server repeats an open question to a window that loads the session. */
export const addPermissionRequestAtom = atom(null, (get, set, sessionId: string, request: PendingPermissionRequest) =>
  changeQueue(get, set, pendingPermissionsAtom, sessionId, (requests) =>
    requests.some(({ requestId }) => requestId === request.requestId) ? requests : [...requests, request],
  ),
);
export const addCredentialRequestAtom = atom(null, (get, set, sessionId: string, request: PendingCredentialRequest) =>
  changeQueue(get, set, pendingCredentialsAtom, sessionId, (requests) => [...requests, request]),
);
/** By id: while an answer travels, the turn may end and the next one ask something else. */
export const removePermissionRequestAtom = atom(null, (get, set, sessionId: string, requestId: string) =>
  changeQueue(get, set, pendingPermissionsAtom, sessionId, (requests) =>
    requests.filter((request) => request.requestId !== requestId),
  ),
);
export const removeCredentialRequestAtom = atom(null, (get, set, sessionId: string, requestId: string) =>
  changeQueue(get, set, pendingCredentialsAtom, sessionId, (requests) =>
    requests.filter((request) => request.requestId !== requestId),
  ),
);

/** The turn that asked is over. */
export const clearRequestsAtom = atom(null, (get, set, sessionId: string) => {
  changeQueue(get, set, pendingPermissionsAtom, sessionId, () => []);
  changeQueue(get, set, pendingCredentialsAtom, sessionId, () => []);
});

export const changeSessionOptionsAtom = atom(null, (get, set, sessionId: string, updates: SessionOptionUpdates) => {
  const options = get(sessionOptionsAtom);
  set(sessionOptionsAtom, new Map(options).set(sessionId, mergeSessionOptions(options.get(sessionId), updates)));
});
