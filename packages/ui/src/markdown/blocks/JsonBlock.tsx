/*
 * Draws a block's JSON text as a tree in a titled frame that scrolls once it is 480px high. The
 * copy button hands out the text as written, and text that gives no tree gets the caller's
 * fallback.
 */
import { useMemo } from 'react';
import { parseJsonTree } from '../../preview/json.ts';
import { JsonViewer } from '../../preview/viewers/JsonViewer.tsx';
import { CopyButton } from '../code/CopyButton.tsx';
import { BlockFrame, type BlockProps } from './BlockFrame.tsx';

export default function JsonBlock({ code, language, fallback }: BlockProps) {
  const data = useMemo(() => parseJsonTree(code), [code]);
  if (!data) return fallback;
  return (
    <BlockFrame isSearched title={language} actions={<CopyButton text={code} />}>
      <div className="max-h-[480px] overflow-auto">
        <JsonViewer data={data} />
      </div>
    </BlockFrame>
  );
}
