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
}
