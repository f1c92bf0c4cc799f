// Runs in an artefact's frame before all that a model wrote. No content policy covers WebRTC, which calls any host.
{
  delete globalThis.RTCPeerConnection;
  delete globalThis.webkitRTCPeerConnection;

  // A frame within this one would have it again. Such a frame gets its text only through "srcdoc".
  const lower = Function.call.bind(String.prototype.toLowerCase);
  const includes = Function.call.bind(String.prototype.includes);
  trustedTypes.createPolicy('default', {
    createHTML(html, _type, sink) {
      // XML can spell a word through entities, and the parser joins a written piece with what follows it.
      if (includes(sink, 'srcdoc') || includes(lower(html), 'srcdoc') || includes(html, '<!ENTITY')) return '';
      return includes(sink, 'write') ? `${html}\n` : html;
    },
    createScript: (source) => source,
    createScriptURL: (address) => address,
  });
  delete globalThis.XSLTProcessor;

  // One process draws WebGL and the whole window: without a graphics card a heavy shader would hold up both for minutes.
  const { apply } = Reflect;
  const { getExtension, getParameter } = WebGLRenderingContext.prototype;
  const makeContext = OffscreenCanvas.prototype.getContext;
  const probe = new OffscreenCanvas(1, 1);
  const drawsInSoftware = () => {
    const context = apply(makeContext, probe, ['webgl']);
    const names = context && apply(getExtension, context, ['WEBGL_debug_renderer_info']);
    const renderer = names ? lower(apply(getParameter, context, [names.UNMASKED_RENDERER_WEBGL])) : '';
    return includes(renderer, 'swiftshader') || includes(renderer, 'llvmpipe') || includes(renderer, 'basic render');
  };
  let isSlow;
  for (const { prototype } of [HTMLCanvasElement, OffscreenCanvas]) {
    const { getContext } = prototype;
    prototype.getContext = function (kind, options) {
      const name = `${kind}`;
      if (includes(name, 'webgl') && (isSlow ??= drawsInSoftware())) return null;
      return apply(getContext, this, [name, options]);
    };
  }

  // When the browser's drawing begins anew, each canvas is empty, and hardly a page draws its chart a second time. A
  // canvas that was too large comes back as well, in another size: what somebody has chosen there would be lost.
  const lostSizes = new WeakMap();
  const sizeOf = ({ width, height }) => `${width} ${height}`;
  addEventListener('contextlost', ({ target }) => lostSizes.set(target, sizeOf(target)), true);
  addEventListener(
    'contextrestored',
    // oxlint-disable-next-line no-restricted-properties -- only this frame, which has lost its picture anyway
    ({ target }) => lostSizes.get(target) === sizeOf(target) && location.reload(),
    true,
  );
}
