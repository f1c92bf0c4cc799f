/**
 * Runs first in every document, frame and worker of a pane. The browser stops at each request, but not at what goes
 * over a line that is open already: that is held here. Scripts of the page and of agents run beside it, so it uses
 * nothing that they could have replaced since (not even a list's own way to be walked), and tells plain texts, of which
 * no `toJSON` can make others.
 */
export default function (bindingName, receiverName, secret, holds) {
  'use strict';
  const scope = globalThis;
  const known = scope[receiverName];
  if (known) return void known(secret, 'hold', holds);
  const binding = scope[bindingName];
  delete scope[bindingName];
  const { apply, construct } = Reflect;
  const { WebSocket, Blob, DOMException, Uint8Array: Bytes } = scope;
  const { isView } = ArrayBuffer;
  const getter = (owner, name) => Object.getOwnPropertyDescriptor(owner, name)?.get;
  const addressOf = getter(WebSocket.prototype, 'url');
  const stateOf = getter(WebSocket.prototype, 'readyState');
  const lengthOf = getter(ArrayBuffer.prototype, 'byteLength');
  const sizeOf = getter(Blob.prototype, 'size');
  const kindOf = getter(Object.getPrototypeOf(Bytes.prototype), Symbol.toStringTag);
  const mostText = 100_000;
  const mostBytes = 10_000;
  // Of what a page says by itself, to know it again.
  const mostTold = 300;
  const digits = '0123456789abcdef';

  let isHolding = holds;
  let lastId = 0;
  let told = 0;
  const held = { __proto__: null };
  const tell = (kind, id = 0, address = '', content = '') =>
    binding(`${secret}\n${kind}\n${id}\n${address}\n${content}`);

  const answers = (read, value) => {
    try {
      apply(read, value, []);
      return true;
    } catch {
      return false;
    }
  };

  function bytesOf(data) {
    if (apply(kindOf, data, []) === 'Uint8Array') return new Bytes(data);
    return answers(lengthOf, data) ? new Bytes(new Bytes(data)) : undefined;
  }

  function digitsOf(bytes) {
    let text = 'bytes ';
    for (let index = 0; bytes[index] !== undefined; index++) {
      if (index === mostBytes) return '';
      text += digits[bytes[index] >> 4] + digits[bytes[index] & 15];
    }
    return text;
  }

  /** A copy that the page can't change while somebody reads what it holds. Too much, or a file, is told as nothing. */
  function read(data) {
    if (typeof data === 'object' && data !== null) {
      const bytes = bytesOf(data);
      if (bytes) return { data: bytes, content: digitsOf(bytes) };
      if (isView(data) || answers(sizeOf, data)) return { data: new Blob([data]), content: '' };
    }
    const text = `${data}`;
    return { data: text, content: text.length > mostText ? '' : `text ${text}` };
  }

  const heldOn = (socket) => {
    for (const id in held) if (held[id].socket === socket) return held[id];
    return undefined;
  };

  function settle(id, isSent) {
    const { socket, data, closing } = held[id];
    delete held[id];
    if (isSent) apply(send, socket, [data]);
    const next = closing && heldOn(socket);
    if (next) next.closing = closing;
    else if (closing) apply(close, socket, closing);
  }

  /** Answers the browser's own function. */
  function replace(owner, name, act) {
    const own = owner.prototype[name];
    owner.prototype[name] = new Proxy(own, { __proto__: null, apply: act });
    return own;
  }

  const send = replace(WebSocket, 'send', (own, socket, args) => {
    if (args.length === 0 || apply(stateOf, socket, []) !== 1) return apply(own, socket, args);
    if (!isHolding && ++told > mostTold) return apply(own, socket, args);
    const { data, content } = read(args[0]);
    if (isHolding) held[++lastId] = { socket, data, closing: undefined };
    tell(isHolding ? 'held' : 'sent', lastId, apply(addressOf, socket, []), content);
    return isHolding ? undefined : apply(own, socket, [data]);
  });

  const close = replace(WebSocket, 'close', (own, socket, args) => {
    const last = heldOn(socket);
    if (!last) return apply(own, socket, args);
    last.closing = args;
  });

  const refuse = (name) => {
    tell('refused', 0, name);
    throw new DOMException('Not allowed', 'NotAllowedError');
  };
  // What the browser fetches in the background it sends without a stop.
  const unseen = { RTCDataChannel: 'send', BackgroundFetchManager: 'fetch' };
  for (const name of Object.keys(unseen)) {
    if (!scope[name]) continue;
    replace(scope[name], unseen[name], (own, self, args) => (isHolding ? refuse(name) : apply(own, self, args)));
  }
  for (const name of ['WebTransport', 'WebSocketStream', 'RTCPeerConnection', 'webkitRTCPeerConnection']) {
    const Own = scope[name];
    if (!Own) continue;
    const open = (own, args, target) => (isHolding ? refuse(name) : construct(own, args, target));
    scope[name] = Own.prototype.constructor = new Proxy(Own, { __proto__: null, construct: open });
  }

  for (const type of scope.document ? ['pointerdown', 'keydown'] : []) {
    addEventListener(type, (event) => event.isTrusted && tell('pressed'), true);
  }
  const receive = (given, verb, value, isSent) => {
    if (given !== secret) return;
    if (verb === 'hold') isHolding = value;
    else if (held[value]) settle(value, isSent);
  };
  Object.defineProperty(scope, receiverName, { value: receive });
  tell('ready');
}
