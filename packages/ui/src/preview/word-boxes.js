/**
 * For where a document is laid out. The library knows neither the text boxes of today nor groups of shapes, and lays an
 * older box over the lines that should run around it. All of them become the one kind that it draws, in a place where
 * they cover nothing.
 */
function settleBoxes(xml) {
  if (!/txbxContent|w10:wrap/.test(xml)) return xml;
  const page = new DOMParser().parseFromString(xml, 'application/xml');
  if (page.querySelector('parsererror')) return xml;
  const all = (node, name) => [...node.getElementsByTagNameNS('*', name)];
  const first = (node, name) => node?.getElementsByTagNameNS('*', name)[0];
  const numberOf = (node, name) => Number(node?.getAttribute(name)) || 0;

  const section = all(page, 'sectPr').at(-1);
  const twips = (node, name, usual) => (numberOf(first(section, node), `w:${name}`) || usual) / 20;
  const margin = twips('pgMar', 'left', 1440);
  const textWidth = twips('pgSz', 'w', 12_240) - margin - twips('pgMar', 'right', 1440);

  /** In points. */
  function styleOf({ wrap, align, width, height, x, y, look = '' }) {
    const size = width > 0 ? `width:${width}pt;${height > 0 ? `min-height:${height}pt;` : ''}` : '';
    if (wrap === 'inline') return `${size}display:inline-block;${look}`;
    if (wrap === 'none') return `${size}position:absolute;margin-left:${x}pt;margin-top:${y}pt;${look}`;
    if (wrap === 'topAndBottom' || align === 'center' || width > 0.8 * textWidth)
      return `${size}display:block;margin:4pt auto 4pt ${align ? 'auto' : `${Math.max(x, 0)}pt`};${look}`;
    const isRight = align ? align === 'right' || align === 'outside' : x + width / 2 > textWidth / 2;
    // Further down it would leave a gap beside all the lines above it.
    const top = Math.min(Math.max(y, 0), 12);
    return `${size}float:${isRight ? 'right' : 'left'};margin:${top}pt ${isRight ? 0 : 9}pt 4pt ${isRight ? 9 : 0}pt;${look}`;
  }

  /** Where the pages break is not known here. A box at a place of its page would come to lie on any line. */
  function wrapOf(name, isOfPage) {
    const wrap = name.replace(/^wrap/, '').replace(/^./, (sign) => sign.toLowerCase());
    return wrap === 'none' && isOfPage ? 'square' : wrap;
  }

  /** As Word writes them since 2010. */
  function readDrawing(drawing) {
    const frame = first(drawing, 'anchor') ?? first(drawing, 'inline');
    const emus = (node, name) => numberOf(node, name) / 12_700;
    const horizontal = first(frame, 'positionH');
    const vertical = first(frame, 'positionV');
    const offset = (node) => Number(first(node, 'posOffset')?.textContent ?? 0) / 12_700;
    const wrap =
      [...(frame?.children ?? [])].find(({ localName }) => localName.startsWith('wrap'))?.localName ?? 'None';
    const isOfPage = /page|margin/i.test(vertical?.getAttribute('relativeFrom') ?? '');
    const [fill, line] = ['solidFill', 'ln'].map((name) =>
      [...(first(drawing, 'spPr')?.children ?? [])].find(({ localName }) => localName === name),
    );
    // Any text can stand there, and more than a colour would become a style of its own.
    const colorOf = (node) => /^[\da-f]{6}$/i.exec(first(node, 'srgbClr')?.getAttribute('val') ?? '')?.[0];
    const color = colorOf(fill);
    const border = first(line, 'solidFill') && `#${colorOf(line) ?? '000'}`;
    return {
      wrap: frame?.localName === 'anchor' ? wrapOf(wrap, isOfPage) : 'inline',
      align: first(horizontal, 'align')?.textContent,
      width: emus(first(frame, 'extent'), 'cx'),
      height: emus(first(frame, 'extent'), 'cy'),
      x: offset(horizontal) - (horizontal?.getAttribute('relativeFrom') === 'page' ? margin : 0),
      y: isOfPage ? 0 : offset(vertical),
      look: `${color ? `background:#${color};` : ''}${border ? `border:0.75pt solid ${border};` : ''}`,
    };
  }

  /** As it wrote them before. */
  function readPicture(picture) {
    const shape = [...picture.children].find((child) => child.hasAttribute('style'));
    const style = new Map((shape?.getAttribute('style') ?? '').split(';').map((part) => part.trim().split(/\s*:\s*/)));
    const points = (name) => {
      const [, value = 0, unit] = /^(-?[\d.]+)(\w*)/.exec(style.get(name) ?? '') ?? [];
      return Number(value) * ({ in: 72, cm: 28.35, mm: 2.835, px: 0.75 }[unit] ?? 1);
    };
    const align = style.get('mso-position-horizontal');
    const isOfPage = /page|margin/.test(style.get('mso-position-vertical-relative') ?? '');
    const wrap = first(picture, 'wrap')?.getAttribute('type') ?? 'none';
    const isOff = (name) => /^(?:f|false)$/.test(shape?.getAttribute(name) ?? '');
    const color = /^(?:#[\da-f]{3,6}|[a-z]+)/i.exec(shape?.getAttribute('fillcolor') ?? '')?.[0];
    return {
      shape,
      wrap: style.get('position') === 'absolute' ? wrapOf(wrap, isOfPage) : 'inline',
      align: align === 'absolute' ? undefined : align,
      width: points('width'),
      height: points('height'),
      x: points('margin-left') - (style.get('mso-position-horizontal-relative') === 'page' ? margin : 0),
      y: isOfPage ? 0 : points('margin-top'),
      look: `${color && !isOff('filled') ? `background:${color};` : ''}${isOff('stroked') ? '' : 'border:0.75pt solid;'}`,
    };
  }

  /** A box inside another one comes with it. */
  const textsIn = (node) =>
    all(node, 'txbxContent').filter((text) => {
      const outer = text.parentElement?.closest('*|txbxContent');
      return !outer || !node.contains(outer);
    });

  function toShapes(node, place) {
    const texts = textsIn(node);
    return texts.map((text) => {
      const [shape, textbox] = ['shape', 'textbox'].map((name) =>
        page.createElementNS('urn:schemas-microsoft-com:vml', `v:${name}`),
      );
      // The boxes of a group stand beside each other: together they can be a drawing of any size.
      shape.setAttribute('style', styleOf(texts.length > 1 ? { wrap: 'inline', look: place.look } : place));
      textbox.append(text);
      shape.append(textbox);
      return shape;
    });
  }

  const settled = new Set();
  for (const drawing of all(page, 'drawing')) {
    if (!first(drawing, 'txbxContent')) continue;
    const picture = page.createElementNS(drawing.namespaceURI, 'w:pict');
    picture.append(...toShapes(drawing, readDrawing(drawing)));
    const choice = drawing.closest('*|AlternateContent');
    (choice ?? drawing).replaceWith(picture);
    settled.add(picture);
  }
  for (const picture of all(page, 'pict')) {
    if (settled.has(picture) || !page.contains(picture)) continue;
    const place = readPicture(picture);
    if (first(picture, 'txbxContent')) picture.replaceChildren(...toShapes(picture, place));
    else if (first(picture, 'wrap')) place.shape?.setAttribute('style', styleOf({ ...place, look: '' }));
  }
  return new XMLSerializer().serializeToString(page);
}

/**
 * A box of the library is a drawing, which cuts off what is longer. What is put into a paragraph must not be a `div`
 * either: written out and read again, it would end the paragraph, and take the look from all that follows.
 */
function settleLayout(holder) {
  for (const text of holder.querySelectorAll('svg foreignObject')) {
    const box = document.createElement('object');
    const drawing = text.closest('svg');
    box.style.cssText = `padding:3pt 6pt;box-sizing:border-box;${drawing.style.cssText}`;
    box.append(...text.childNodes);
    drawing.replaceWith(box);
  }
  for (const block of [...holder.querySelectorAll('p div')].toReversed()) {
    const span = document.createElement('span');
    span.style.cssText = block.style.cssText;
    span.append(...block.childNodes);
    block.replaceWith(span);
  }
}

Object.assign(globalThis, { settleBoxes, settleLayout });
