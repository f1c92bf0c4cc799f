/** What a client needs of a WebSocket; the platform's own has it, and so has the one of the library `ws`. */
export interface ClientSocket {
  readonly readyState: number;
  onopen: ((event: never) => void) | null;
  onmessage: ((event: never) => void) | null;
  onclose: ((event: never) => void) | null;
  onerror: ((event: never) => void) | null;
  send(text: string): void;
  close(): void;
}

const OPEN = 1;

export interface SocketHandlers {
  opened(): void;
  received(text: string): void;
  closed(event: { code?: number; reason?: string; wasClean?: boolean }): void;
  failed(event: { message?: string }): void;
}

export function listenToSocket(socket: ClientSocket, handlers: SocketHandlers): void {
  socket.onopen = () => handlers.opened();
  socket.onmessage = ({ data }: { data: unknown }) => {
    if (typeof data === 'string') handlers.received(data);
  };
  socket.onclose = (event: CloseInfo) => handlers.closed(event);
  socket.onerror = (event: ErrorInfo) => handlers.failed(event);
}

type CloseInfo = Parameters<SocketHandlers['closed']>[0];
type ErrorInfo = Parameters<SocketHandlers['failed']>[0];

/** Whatever the old socket still reports is no longer its owner's. */
export function abandonSocket(socket: ClientSocket): void {
  socket.onopen = socket.onmessage = socket.onclose = null;
  // The library `ws` throws the error of a socket that is closed before it opened, if nobody listens.
  socket.onerror = () => {};
  closeQuietly(socket);
}

export function closeQuietly(socket: ClientSocket): boolean {
  try {
    socket.close();
    return true;
  } catch {
    return false;
  }
}

/** Best effort: false when the text was not handed to the socket. */
export function trySendText(socket: ClientSocket | undefined, text: string): boolean {
  if (socket?.readyState !== OPEN) return false;
  try {
    socket.send(text);
    return true;
  } catch {
    return false;
  }
}
