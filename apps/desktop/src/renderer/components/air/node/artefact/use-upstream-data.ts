/*
 * Gathers the answers that flow along the canvas's edges into one block, as the data for its
 * frame. The list is worked out on each render but replaces the kept one only when an answer
 * differs, and JSON is parsed from the kept list alone.
 */
import { findBlock, isLive, type AirCanvas } from '@velto/shared/air/spec';
import { tryParseJson } from '@velto/shared/utils/try-parse-json';
import { useMemo, useState } from 'react';
import { useAir } from '../../air-context.ts';
import type { AirOutputs } from '../../use-air-canvas.ts';
import type { ArtefactDatum } from './artefact-runtime.ts';

/**
 * The fence must span the whole trimmed answer; with prose around it, the text is parsed as it
 * stands.
 */
const FENCED = /^```(?:json)?[^\S\n]*\n([^]*)\n```$/i;

function answersInto(blockId: string, canvas: AirCanvas, outputs: AirOutputs): ArtefactDatum[] {
  return canvas.edges.flatMap(({ from, to }) => {
    const block = to === blockId ? findBlock(canvas, from) : undefined;
    const text = outputs[from];
    return block?.enabled && isLive(block) && text ? [{ id: from, prompt: block.prompt, text }] : [];
  });
}

/**
 * Prompts are not compared, so a changed prompt alone does not start the frame over.
 */
const isSame = (a: ArtefactDatum[], b: ArtefactDatum[]) =>
  a.length === b.length && a.every(({ id, text }, index) => id === b[index]?.id && text === b[index].text);

const withJson = (datum: ArtefactDatum): ArtefactDatum => ({
  ...datum,
  json: tryParseJson(FENCED.exec(datum.text.trim())?.[1] ?? datum.text),
});

/** New data starts a frame over, so the list stays the same until an answer changes. */
export function useUpstreamData(blockId: string): ArtefactDatum[] {
  const { canvas, outputs } = useAir();
  const current = answersInto(blockId, canvas, outputs);
  const [kept, keep] = useState(current);
  // Setting state while rendering makes React render again at once; by then both lists match,
  // which ends the loop.
  if (!isSame(kept, current)) keep(current);
  return useMemo(() => kept.map(withJson), [kept]);
}
