/*
 * Takes base64 media out of a JSON text, so that the agent reads links instead of encoded data.
 * The text is parsed, and each string that holds media is saved as an asset and replaced in the
 * tree by an `assetRef`. The untouched text and the changed tree are then written as two JSON
 * files, which the formatted message names together with the assets.
 */
import { isRecord } from '../is-record.ts';
import { tryParseJson } from '../try-parse-json.ts';
import { extractBase64Binary } from './base64.ts';
import { typeLabel } from './binary.ts';
import { saveExtractedAsset, saveJsonArtifact, type SavedAsset } from './files.ts';

/**
 * The order is the order of preference when an object has several of these keys.
 */
const MIME_KEYS = ['mimeType', 'media_type', 'mime', 'contentType', 'content_type'];
/** The message stands in for a result that was too large; the linked file names them all. */
const MAX_LISTED_ASSETS = 100;

interface MediaExtraction {
  originalJsonPath: string;
  linkedJsonPath: string;
  assets: SavedAsset[];
}

/**
 * Looks at the neighbours of the encoded string in the same object. Blank values are passed over:
 * with `mimeType` " " and `mime` "image/png" the answer is "image/png".
 */
export function inferMimeFromContext(parent: unknown): string | undefined {
  if (!isRecord(parent)) return undefined;
  const texts = MIME_KEYS.map((key) => parent[key]).filter((value) => typeof value === 'string');
  return texts.map((text) => text.trim()).find(Boolean);
}

/** Puts what `replace` gives in the place of each text inside the tree. */
function replaceTexts(node: unknown, path: string, replace: (text: string, path: string, parent: object) => unknown) {
  if (typeof node !== 'object' || node === null) return;
  // A replaced string is not walked into, so the texts inside a new `assetRef` are left alone.
  // Paths grow on the way down: the second element's `data` is `$[1].data`.
  for (const [key, value] of Object.entries(node)) {
    const childPath = Array.isArray(node) ? `${path}[${key}]` : `${path}.${key}`;
    if (typeof value === 'string') Reflect.set(node, key, replace(value, childPath, node));
    else replaceTexts(value, childPath, replace);
  }
}

/** Saves the media inside a JSON text as files, beside the text itself and a copy that links to them. */
export function extractAssetsFromStructuredJson(
  text: string,
  sessionPath: string,
  toolName: string,
): MediaExtraction | undefined {
  // A look at the first character spares ordinary texts the parser. A lone JSON string is turned
  // away here as well.
  if (!/^\s*[{[]/.test(text)) return undefined;
  const assets: SavedAsset[] = [];
  const link = (value: string, jsonPath: string, parent: object) => {
    const payload = extractBase64Binary(value);
    if (!payload) return value;
    // A type that comes with the payload wins over one found beside it.
    const mimeType = payload.mimeType ?? inferMimeFromContext(parent) ?? null;
    const details = { ext: payload.ext || '.bin', mimeType, jsonPath, source: payload.source };
    const asset = saveExtractedAsset(sessionPath, toolName, payload.buffer, details);
    // The encoded string stays where it is when its file can't be saved, so the linked copy loses
    // no data.
    if (!asset) return value;
    assets.push(asset);
    const { absolutePath: path, ...rest } = asset;
    return { assetRef: { path, ...rest } };
  };
  try {
    const tree = tryParseJson(text);
    // Changes the tree in place and fills `assets` through `link`, so it has to run before the
    // check below and before the tree is written.
    replaceTexts(tree, '$', link);
    if (assets.length === 0) return undefined;
    // Written from the text, since the tree no longer holds the original strings.
    const original = saveJsonArtifact(sessionPath, toolName, 'original', text);
    const linked = saveJsonArtifact(sessionPath, toolName, 'linked', JSON.stringify(tree, null, 2));
    // Without both JSON files the message would have a dead reference, so the extraction then
    // counts as none.
    return (
      original && linked && { originalJsonPath: original.absolutePath, linkedJsonPath: linked.absolutePath, assets }
    );
  } catch {
    // No JSON, or nested deeper than the stack: a text like any other.
    return undefined;
  }
}

export function formatStructuredMediaExtractionMessage(extraction: MediaExtraction): string {
  const { originalJsonPath, linkedJsonPath, assets } = extraction;
  // With 250 assets the message lists 100, while its count still says 250.
  const lines = assets
    .slice(0, MAX_LISTED_ASSETS)
    .map(({ absolutePath, sizeHuman, mimeType, ext, jsonPath }, index) => {
      // Without a MIME type the label of the extension stands in, such as "PNG".
      return `${index + 1}. ${absolutePath} (${sizeHuman}, ${mimeType ?? typeLabel(ext)}, from ${jsonPath})`;
    });
  return [
    '[Structured media assets extracted and saved]',
    '',
    `Original JSON: ${originalJsonPath}`,
    `Linked JSON: ${linkedJsonPath}`,
    `Assets extracted: ${assets.length}`,
    ...(lines.length > 0 ? ['', ...lines] : []),
    '',
    'Use the linked JSON for analysis and click asset file paths to preview/open the extracted media.',
  ].join('\n');
}
