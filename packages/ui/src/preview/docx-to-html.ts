// Neither package offers its complete script by name.
import libraryUrl from '../../../../node_modules/docx-preview/dist/docx-preview.min.js?url';
import unzipUrl from '../../../../node_modules/jszip/dist/jszip.min.js?url';
import WORD_BOXES from './word-boxes.js?raw';
import { FrameApart } from '../foreign/frame-apart.ts';

/** A page is made smaller to fit the panel. On a phone nobody could read it then: there its lines are broken anew. */
const PAGE_LOOK = `<style>
html{scrollbar-color:#888 #0000}
body{margin:0}
body .docx-wrapper{background:none;min-width:fit-content;padding:30px 8px 0}
body .docx-wrapper>section.docx{box-shadow:0 1px 4px #0003}
@media (min-width:600px){body .docx-wrapper>section.docx{zoom:min(1,tan(atan2(100vw - 32px,var(--page-width))))}}
@media (max-width:599px){
body .docx-wrapper{min-width:0;padding:0;align-items:stretch}
body .docx-wrapper>section.docx{width:auto!important;min-height:0!important;padding:20px 16px!important;margin:0 0 8px;overflow-x:auto}
body .docx>:is(header,footer){margin:0!important;min-height:0!important}
body .docx :is(table,col,td){width:auto!important}
body .docx :is(img,object){max-width:100%;height:auto!important}
}
</style>`;

/** What an archive says of its size can be untrue, so it is counted: a few megabytes can fill the machine's memory. */
const MOST_UNPACKED = 500_000_000;

/** Bullets and ticks as Word writes them, by codes of its own fonts. Without these fonts each is drawn as a box. */
const WORD_SIGNS = {
  '\uf0b7': '•',
  '\uf06c': '●',
  '\uf06e': '■',
  '\uf06f': '□',
  '\uf071': '❑',
  '\uf075': '◆',
  '\uf076': '❖',
  '\uf0a7': '▪',
  '\uf0a8': '◻',
  '\uf0d8': '➢',
  '\uf0e0': '→',
  '\uf0fb': '✗',
  '\uf0fc': '✔',
  '\uf0fd': '☒',
  '\uf0fe': '☑',
};

const SCRIPT = `
const signs = ${JSON.stringify(WORD_SIGNS)};
let loadArchive;
function prepare(scripts) {
  for (const text of scripts) document.head.append(Object.assign(document.createElement('script'), { text }));
  loadArchive = JSZip.loadAsync;
}
${WORD_BOXES}
async function unpack(bytes) {
  const archive = await loadArchive(bytes);
  let size = 0;
  for (const file of Object.values(archive.files)) {
    await new Promise((resolve, reject) => {
      const stream = file.internalStream('uint8array').on('end', resolve).on('error', reject);
      stream.on('data', ({ length }) => {
        size += length;
        if (size > ${MOST_UNPACKED}) reject(stream.pause());
      });
      stream.resume();
    });
  }
  for (const part of archive.file(/^word\\/(document|header|footer|footnotes|endnotes)\\d*\\.xml$/)) {
    archive.file(part.name, settleBoxes(await part.async('string')));
  }
  return archive;
}
async function answer(bytes) {
  const archive = await unpack(bytes);
  // The library would read all of it once more.
  JSZip.loadAsync = async () => archive;
  const holder = document.createElement('div');
  await docx.renderAsync(bytes, holder, holder, { useBase64URL: true, renderAltChunks: false });
  settleLayout(holder);
  for (const { style } of holder.querySelectorAll('section')) {
    // Other programs leave out what Word then takes for granted.
    if (!style.width) Object.assign(style, { width: '8.5in', minHeight: '11in' });
    if (!style.paddingLeft) style.padding = '1in';
    style.setProperty('--page-width', style.width);
  }
  return holder.innerHTML.replace(/[\\uf020-\\uf0ff]/g, (sign) => signs[sign] ?? sign);
}`;

const loadScripts = () => Promise.all([unzipUrl, libraryUrl].map(async (url) => (await fetch(url)).text()));

const frame = new FrameApart({
  script: SCRIPT,
  policy: '; img-src data:; font-src data:',
  data: loadScripts,
  patienceMs: 60_000,
});

/**
 * A small file can unpack to more than anyone waits for, and a long report takes seconds. Laid out apart, its styles
 * and links don't become part of the page either.
 */
export async function docxToHtml(bytes: Uint8Array): Promise<string> {
  const html = await frame.ask(bytes);
  return typeof html === 'string' ? PAGE_LOOK + html : Promise.reject();
}
