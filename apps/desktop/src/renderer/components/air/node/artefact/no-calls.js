// Runs in an artefact's frame before all that a model wrote. No content policy covers WebRTC, which calls any host.
{
  delete globalThis.RTCPeerConnection;
  delete globalThis.webkitRTCPeerConnection;

  // A frame within this one would have it again. Such a frame gets its text only through "srcdoc".
  const lower = Function.call.bind(String.prototype.toLowerCase);
  const includes = Function.call.bind(String.prototype.includes);
  const slice = Function.call.bind(String.prototype.slice);
  let written = '';
  trustedTypes.createPolicy('default', {
    createHTML(html, _type, sink) {
      // The parser joins what is written in pieces, and XML can spell a word through entities.
      const isPiece = includes(sink, 'write');
      const text = isPiece ? written + html : html;
      if (includes(sink, 'srcdoc') || includes(lower(text), 'srcdoc') || includes(text, '<!ENTITY')) return '';
      if (isPiece) written = slice(text, -5);
      return html;
    },
    createScript: (source) => source,
    createScriptURL: (address) => address,
  });
  delete globalThis.XSLTProcessor;
}
